#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "apps/common/engine_protocol.h"
#include "apps/common/logger.h"
#include "apps/qxrelay/daemon_start.h"
#include "platform/clock.h"

namespace Quellex {

// Asks the scoring daemon on this machine, and waits for one that is starting. A listener of another
// user gets no mail and counts as none. Any thread may ask.
class ScoringClient {
 public:
  ScoringClient(const DaemonStart& daemon, Logger& logger) : daemon_(daemon), logger_(logger) {}

  // The daemon's verdict on the beginning of a message. When it can't be had in time the score is 1 and the
  // summary "None": mail has to pass. The log says so once until the daemon answers again. `trace` tells each
  // step on standard output. With `forOthers` the summary doesn't tell what the user's mail has taught.
  ScoreReply score_message(std::string_view scoringText, platform::Timeout timeout, bool trace,
                           bool forOthers);

 private:
  // Gives what went wrong, or nothing.
  std::string query_scoring_daemon(const std::string& request, platform::Timeout timeout, bool trace,
                                   std::string& reply);

  const DaemonStart& daemon_;
  Logger& logger_;
  std::atomic<bool> answers_ = true;
};

}  // namespace Quellex
