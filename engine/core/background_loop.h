#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>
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
  // What the log says before and after a run, with the time behind it. Null: nothing.
  const char* begins = nullptr;
  const char* ends = nullptr;
};

// The time as the lines of the log tell it.
int32_t secondsNow();

// A thread that gives each task of a table its turn. It reads the settings at every tick, so
// those set meanwhile count at once. A task that throws is logged and costs no other its turn.
class BackgroundLoop {
 public:
  BackgroundLoop(const Published<EngineSettings>& settings, QXLog& log) : settings_(settings), log_(log) {}
  ~BackgroundLoop() { stop(); }

  // Once. Ticks come after `tick`, or after a task's interval where that is shorter; those at
  // which `ready` says no are left out. When the system has no thread to give, the log's alarm says so.
  void start(std::vector<BackgroundTask> tasks, std::chrono::milliseconds tick, std::function<bool()> ready);
  // Waits for the tick that is under way.
  void stop();
  // When the task of this name is due, in seconds since 1970; 0: never, or not known yet. For any thread.
  int32_t nextRun(const std::string& name) const;

 private:
  void ruleUpdateLoop(const std::vector<BackgroundTask>& tasks, std::chrono::milliseconds tick,
                      const std::function<bool()>& ready);
  void run(const BackgroundTask& task, const EngineSettings& settings);
  void plan(const BackgroundTask& task, const EngineSettings& settings);

  const Published<EngineSettings>& settings_;
  QXLog& log_;
  Guarded<std::map<std::string, int32_t>> nextRuns_;
  platform::Event stop_;
  std::thread thread_;
};

}  // namespace Quellex
