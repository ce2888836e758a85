/*
 * Calls a save function again and again on a thread of its own, at the times a schedule gives.
 */
#include "engine/zendo/statistics/save_thread.h"

#include <algorithm>
#include <chrono>

namespace Quellex {

SaveSchedule::Save SaveSchedule::next() {
  if (longInterval_ <= 0) return {interval_, false};
  // Intervals of 60 and 150 give waits of 60, 60 and 30, and the third save is the long one.
  const int wait = std::min(interval_, left_);
  left_ -= wait;
  if (left_ > 0) return {wait, false};
  left_ = longInterval_;
  return {wait, true};
}

SaveThread::SaveThread(SaveSchedule schedule, std::function<void(bool isLong)> save)
    : thread_([this, schedule, save = std::move(save)]() mutable {
        for (;;) {
          const SaveSchedule::Save next = schedule.next();
          if (stop_.wait(std::chrono::seconds(next.wait))) return;
          save(next.isLong);
        }
      }) {}

SaveThread::~SaveThread() {
  // This ends a wait early, but a save that is running is finished before join() returns.
  stop_.set();
  thread_.join();
}

}  // namespace Quellex
