#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "engine/message/checks/engine_services.h"

namespace Quellex {

// The rule copy that scorings take. With two copies the next one is built beside it and
// put in its place; with one copy it is given up first, and scorings wait for the next.
//
// Any thread may read; one at a time may change it.
class ActiveRules {
 public:
  ActiveRules();  // holds a copy without rules

  RuleSnapshot get() const;

  // Puts the next copy in place. Then waits until the scorings on the old one are done,
  // so that they needn't free it; after the time-out the last of them does.
  void publish(RuleSnapshot next, std::chrono::milliseconds timeout);

  // Gives up the copy; get() waits from now on until publish(). False, and nothing
  // changes, when scorings still hold it after the time-out.
  bool vacate(std::chrono::milliseconds timeout);

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable published_;
  RuleSnapshot active_;  // null while vacated
};

}  // namespace Quellex
