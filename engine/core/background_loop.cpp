#include "engine/core/background_loop.h"

#include <algorithm>
#include <exception>
#include <optional>

namespace Quellex {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;
using Moment = std::optional<steady_clock::time_point>;

// A task that has never run is due at once, unless it is switched off.
bool isDue(const BackgroundTask& task, Moment lastRun, const EngineSettings& settings) {
  if (!task.interval) return true;
  const std::chrono::seconds interval(task.interval(settings));
  return interval.count() > 0 && (!lastRun || steady_clock::now() - *lastRun >= interval);
}

std::chrono::milliseconds tickLength(const std::vector<BackgroundTask>& tasks,
                                     std::chrono::milliseconds longest, const EngineSettings& settings) {
  for (const BackgroundTask& task : tasks) {
    const std::chrono::seconds interval(task.interval ? task.interval(settings) : 0);
    if (interval.count() > 0 && interval < longest) longest = interval;
  }
  return longest;
}

}  // namespace

void BackgroundLoop::start(std::vector<BackgroundTask> tasks, std::chrono::milliseconds tick,
                           std::function<bool()> ready) {
  thread_ = std::thread(&BackgroundLoop::ruleUpdateLoop, this, std::move(tasks), tick, std::move(ready));
}

void BackgroundLoop::stop() {
  stop_.set();
  if (thread_.joinable()) thread_.join();
}

void BackgroundLoop::ruleUpdateLoop(const std::vector<BackgroundTask>& tasks, std::chrono::milliseconds tick,
                                    const std::function<bool()>& ready) {
  std::vector<Moment> lastRuns;
  for (const BackgroundTask& task : tasks) lastRuns.push_back(task.atStart ? Moment() : steady_clock::now());
  bool atOnce = std::ranges::any_of(tasks, &BackgroundTask::atStart);
  while (!stop_.wait(std::exchange(atOnce, false) ? 0ms : tickLength(tasks, tick, *settings_.get()))) {
    if (!ready()) continue;
    for (size_t i = 0; i < tasks.size(); ++i) {
      const BackgroundTask& task = tasks[i];
      const auto settings = settings_.get();  // the task before may have brought new ones
      if (!isDue(task, lastRuns[i], *settings)) continue;
      try {
        task.run(*settings);
      } catch (const std::exception& failure) {
        debugLog(log_, 1, "The background task \"%s\" could not finish its work: %s\n", task.name,
                 failure.what());
      }
      lastRuns[i] = steady_clock::now();
    }
  }
  debugLog(log_, 8, "exiting ruleUpdateLoop\n");
}

}  // namespace Quellex
