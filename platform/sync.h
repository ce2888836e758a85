#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <limits>
#include <mutex>

#include "platform/clock.h"

namespace Quellex::platform {

// A lock that its owner may take again; each lock needs its unlock. Use it with
// std::lock_guard and std::unique_lock.
using RecursiveMutex = std::recursive_mutex;

// Counts free units between 0 and a maximum. With the maximum 1 it is an event
// that one wait uses up.
class Semaphore {
 public:
  explicit Semaphore(int32_t initial, int32_t maximum = std::numeric_limits<int32_t>::max());

  // Takes one unit; false when none came free in time.
  bool acquire(Timeout timeout = kForever);
  // Gives units back. False, and nothing changes, when that would pass the maximum.
  bool release(int32_t units = 1);

 private:
  std::mutex mutex_;
  std::condition_variable freed_;
  int32_t units_;
  const int32_t maximum_;
};

// Open or closed. Once set it lets every wait pass until it is reset.
class Event {
 public:
  void set();
  void reset();
  // True when the event was set in time.
  bool wait(Timeout timeout = kForever);

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool set_ = false;
};

// A condition variable whose waits end only by a signal or by their timeout.
// signal() wakes the thread that has waited longest, broadcast() all that wait at
// that moment; a wait that starts later never takes a wake-up meant for another.
// Callers may, but need not, hold the mutex while they signal.
class Condition {
 public:
  // The caller holds the mutex exactly once; it is released during the wait and
  // held again afterwards. False after a timeout.
  bool wait(RecursiveMutex& mutex, Timeout timeout = kForever);
  void signal();
  void broadcast();

 private:
  struct Waiter {
    std::condition_variable wake;
    bool woken = false;
  };

  void wakeFirst();

  std::mutex mutex_;
  std::deque<Waiter*> waiters_;
};

}  // namespace Quellex::platform
