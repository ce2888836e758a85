#pragma once

#include <chrono>
#include <cstdint>

namespace Quellex::platform {

// How long a call may wait. Every wait of this layer takes one; zero only looks.
using Timeout = std::chrono::microseconds;
inline constexpr Timeout kForever = Timeout::max();

// Wall-clock time since 1970-01-01 00:00:00 UTC. It jumps when the system's
// clock is set: use it for dates, never to measure how long something took.
int64_t wallMicroseconds();
int64_t wallTicks();  // in units of 100 ns, like the change stamps of files

// Time since some fixed moment; it never goes back.
int64_t monotonicMicroseconds();

// The moment at which a wait that starts now ends.
class Deadline {
 public:
  explicit Deadline(Timeout timeout);
  std::chrono::steady_clock::time_point end() const { return end_; }
  // What is left, never below zero; kForever stays kForever.
  Timeout remaining() const;
  bool passed() const { return remaining() == Timeout::zero(); }
  // The same for poll(2): milliseconds rounded up, -1 for no limit.
  int pollMilliseconds() const;

 private:
  std::chrono::steady_clock::time_point end_;
};

}  // namespace Quellex::platform
