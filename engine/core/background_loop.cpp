#include "engine/core/background_loop.h"

#include <exception>

namespace Quellex {
namespace {

using std::chrono::steady_clock;

// Tells when an interval has passed since it last did. One of 0 or less never passes.
class Timer {
 public:
  bool passed(int32_t seconds) {
    const auto now = steady_clock::now();
    if (seconds <= 0 || now - last_ < std::chrono::seconds(seconds)) return false;
    last_ = now;
    return true;
  }

 private:
  steady_clock::time_point last_ = steady_clock::now();
};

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
  std::vector<Timer> timers(tasks.size());
  while (!stop_.wait(tick)) {
    if (!ready()) continue;
    const auto settings = settings_.get();
    for (size_t i = 0; i < tasks.size(); ++i) {
      const BackgroundTask& task = tasks[i];
      if (task.interval && !timers[i].passed(task.interval(*settings))) continue;
      try {
        task.run(*settings);
      } catch (const std::exception& failure) {
        debugLog(log_, 1, "The background task \"%s\" could not finish its work: %s\n", task.name,
                 failure.what());
      }
    }
  }
  debugLog(log_, 8, "exiting ruleUpdateLoop\n");
}

}  // namespace Quellex
