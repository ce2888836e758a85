#pragma once

#include <atomic>
#include <chrono>

#include "engine/update/xml_rpc.h"

namespace Quellex {

// Asks the rule server about messages while they are being scored, so that a dead server costs the
// mail one wait a minute. Any thread may call.
class BulkAsker {
 public:
  explicit BulkAsker(const QXXmlRpc& client, platform::Timeout pause = std::chrono::minutes(1))
      : client_(client), pause_(pause) {}

  // Numbers the question, and waits a second at most. Nothing without an answer; during the pause
  // that follows nobody is asked.
  std::optional<BulkAnswer> ask(BulkQuestion question, platform::Timeout limit) const;

 private:
  const QXXmlRpc& client_;
  const platform::Timeout pause_;
  mutable std::atomic<int32_t> asked_ = 0;
  mutable std::atomic<int64_t> pausedUntil_ = 0;
};

}  // namespace Quellex
