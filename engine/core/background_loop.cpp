/*
 * One thread sleeps for a tick, then walks the task table in order and runs what is due. Settings
 * are fetched anew for the pause and before each task. Whether a task is due is measured on the
 * steady clock, which a change of the system time doesn't move; what nextRun() tells comes from
 * the system clock.
 */
#include "engine/core/background_loop.h"

#include <algorithm>
#include <ctime>
#include <exception>
#include <optional>
#include <system_error>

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
    // With a tick of 1 h and intervals of 3600 s and 1 s the pause is 1 s; an interval of 0
    // doesn't shorten it.
    if (interval.count() > 0 && interval < longest) longest = interval;
  }
  return longest;
}

}  // namespace

int32_t secondsNow() { return static_cast<int32_t>(std::time(nullptr)); }

void BackgroundLoop::start(std::vector<BackgroundTask> tasks, std::chrono::milliseconds tick,
                           std::function<bool()> ready) try {
  thread_ = std::thread(&BackgroundLoop::ruleUpdateLoop, this, std::move(tasks), tick, std::move(ready));
} catch (const std::system_error& failure) {
  log_.alarm(std::string("The engine runs without its background work: ") + failure.what());
}

void BackgroundLoop::stop() {
  stop_.set();
  // There is nothing to join before start(), when the system gave no thread, or at a second stop,
  // as from the destructor.
  if (thread_.joinable()) thread_.join();
}

int32_t BackgroundLoop::nextRun(const std::string& name) const {
  const auto runs = nextRuns_.read();
  return runs->contains(name) ? runs->at(name) : 0;
}

void BackgroundLoop::plan(const BackgroundTask& task, const EngineSettings& settings) {
  const int64_t interval = task.interval ? task.interval(settings) : 0;
  (*nextRuns_.write())[task.name] = interval > 0 ? static_cast<int32_t>(secondsNow() + interval) : 0;
}

void BackgroundLoop::run(const BackgroundTask& task, const EngineSettings& settings) {
  if (task.begins) debugLog(log_, 8, "%s now %d\n", task.begins, secondsNow());
  try {
    task.run(settings);
  } catch (const std::exception& failure) {
    debugLog(log_, 1, "The background task \"%s\" could not finish its work: %s\n", task.name,
             failure.what());
  }
  if (task.ends) debugLog(log_, 8, "%s, now %d\n", task.ends, secondsNow());
  plan(task, settings);
}

void BackgroundLoop::ruleUpdateLoop(const std::vector<BackgroundTask>& tasks, std::chrono::milliseconds tick,
                                    const std::function<bool()>& ready) {
  std::vector<Moment> lastRuns;
  for (const BackgroundTask& task : tasks) {
    // A task without atStart counts as just run and waits a whole interval; an empty moment makes
    // the others due.
    lastRuns.push_back(task.atStart ? Moment() : steady_clock::now());
    plan(task, *settings_.get());
  }
  for (bool atOnce = std::ranges::any_of(tasks, &BackgroundTask::atStart);; atOnce = false) {
    const auto pause = atOnce ? 0ms : tickLength(tasks, tick, *settings_.get());
    debugLog(log_, 8, "ruleUpdateLoop now %d, sleeping for %d seconds\n", secondsNow(),
             static_cast<int>(pause / 1s));
    if (stop_.wait(pause)) break;
    // A tick left out doesn't touch lastRuns, so a first run that found the engine not ready is
    // still due at the next one.
    if (!ready()) continue;
    for (size_t i = 0; i < tasks.size(); ++i) {
      const BackgroundTask& task = tasks[i];
      const auto settings = settings_.get();  // the task before may have brought new ones
      if (!isDue(task, lastRuns[i], *settings)) continue;
      run(task, *settings);
      // Taken after the run, so the interval counts from its end, also when the task threw and
      // run() logged it.
      lastRuns[i] = steady_clock::now();
    }
  }
  debugLog(log_, 8, "exiting ruleUpdateLoop, now %d, ruleInterval is %d\n", secondsNow(),
           settings_.get()->server.ruleupdate);
}

}  // namespace Quellex
