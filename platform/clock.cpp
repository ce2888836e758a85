#include "platform/clock.h"

#include <time.h>

#include <algorithm>
#include <limits>

namespace Quellex::platform {

namespace {

timespec readClock(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return now;
}

}  // namespace

int64_t wallTicks() {
  const timespec now = readClock(CLOCK_REALTIME);
  return now.tv_sec * int64_t{10'000'000} + now.tv_nsec / 100;
}

int64_t wallMicroseconds() { return wallTicks() / 10; }

int64_t monotonicMicroseconds() {
  const timespec now = readClock(CLOCK_MONOTONIC);
  return now.tv_sec * int64_t{1'000'000} + now.tv_nsec / 1000;
}

Deadline::Deadline(Timeout timeout) {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point now = Clock::now();
  const bool limited = timeout < std::chrono::duration_cast<Timeout>(Clock::time_point::max() - now);
  end_ = limited ? now + timeout : Clock::time_point::max();
}

Timeout Deadline::remaining() const {
  using Clock = std::chrono::steady_clock;
  if (end_ == Clock::time_point::max()) return kForever;
  return std::max(std::chrono::ceil<Timeout>(end_ - Clock::now()), Timeout::zero());
}

int Deadline::pollMilliseconds() const {
  const Timeout left = remaining();
  if (left == kForever) return -1;
  const int64_t milliseconds = std::chrono::ceil<std::chrono::milliseconds>(left).count();
  return static_cast<int>(std::min<int64_t>(milliseconds, std::numeric_limits<int>::max()));
}

}  // namespace Quellex::platform
