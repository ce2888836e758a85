#pragma once

#include <functional>
#include <thread>

#include "platform/sync.h"

namespace Quellex {

// When to save: after every interval, and whenever the long interval is over; the
// wait before that is cut short for it. Intervals are in seconds, a long one of 0
// never ends.
class SaveSchedule {
 public:
  SaveSchedule(int interval, int longInterval)
      : interval_(interval), longInterval_(longInterval), left_(longInterval) {}

  struct Save {
    int wait;
    bool isLong;
  };
  Save next();

 private:
  const int interval_;
  const int longInterval_;
  int left_;  // of the long interval
};

// Calls save(isLong) by a schedule, on a thread of its own, until it is destroyed.
class SaveThread {
 public:
  SaveThread(SaveSchedule schedule, std::function<void(bool isLong)> save);
  ~SaveThread();
  SaveThread(const SaveThread&) = delete;
  SaveThread& operator=(const SaveThread&) = delete;

 private:
  platform::Event stop_;
  std::thread thread_;
};

}  // namespace Quellex
