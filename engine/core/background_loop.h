#pragma once

#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "engine/base/log.h"
#include "engine/base/published.h"
#include "engine/options/settings.h"
#include "platform/sync.h"

namespace Quellex {

struct BackgroundTask {
  const char* name;  // for the log
  // Seconds from one run to the next; 0 or less: never. Null: at every tick.
  int32_t (*interval)(const EngineSettings&);
  std::function<void(const EngineSettings&)> run;
  bool atStart = false;  // its first run doesn't wait for a tick or an interval
};

// A thread that gives each task of a table its turn. It reads the settings at every tick, so
// those set meanwhile count at once. A task that throws is logged and costs no other its turn.
class BackgroundLoop {
 public:
  BackgroundLoop(const Published<EngineSettings>& settings, QXLog& log) : settings_(settings), log_(log) {}
  ~BackgroundLoop() { stop(); }

  // Once. Ticks come after `tick`, or after a task's interval where that is shorter; those at
  // which `ready` says no are left out.
  void start(std::vector<BackgroundTask> tasks, std::chrono::milliseconds tick, std::function<bool()> ready);
  // Waits for the tick that is under way.
  void stop();

 private:
  void ruleUpdateLoop(const std::vector<BackgroundTask>& tasks, std::chrono::milliseconds tick,
                      const std::function<bool()>& ready);

  const Published<EngineSettings>& settings_;
  QXLog& log_;
  platform::Event stop_;
  std::thread thread_;
};

}  // namespace Quellex
