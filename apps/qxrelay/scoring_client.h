#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "apps/common/engine_protocol.h"
#include "apps/common/logger.h"
#include "platform/clock.h"

namespace Quellex {

// Asks the scoring daemon on this machine. Any thread may.
class ScoringClient {
 public:
  explicit ScoringClient(Logger& logger) : logger_(logger) {}

  // The daemon's verdict on the beginning of a message. When it can't be had in time the score is 1
  // and the summary "None": mail has to pass. The log says so once until the daemon answers again.
  // `trace` tells each step on standard output.
  ScoreReply score_message(std::string_view scoringText, platform::Timeout timeout, bool trace);

 private:
  // Gives what went wrong, or nothing.
  std::string query_scoring_daemon(const std::string& request, platform::Timeout timeout, bool trace,
                                   std::string& reply);

  Logger& logger_;
  std::atomic<bool> answers_ = true;
};

}  // namespace Quellex
