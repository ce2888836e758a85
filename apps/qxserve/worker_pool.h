#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/clock.h"

namespace Quellex {

// Standing threads that take jobs from one queue, in order.
class WorkerPool {
 public:
  using Job = std::function<void()>;

  WorkerPool(size_t workers, size_t limit);
  ~WorkerPool() { stop(); }

  void submit(Job job);

  // Jobs may wait for the network for seconds. When one has stood in the queue for a while, this
  // doubles the workers, up to the limit. Gives the time after which to call it again.
  platform::Timeout growWhenStuck();

  // Drops the jobs that have not begun and waits for the others.
  void stop();

 private:
  struct Waiting {
    Job job;
    int64_t since;  // monotonic microseconds
  };

  void work();

  const size_t limit_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Waiting> queue_;
  bool stopped_ = false;
  std::vector<std::thread> workers_;  // for the thread that owns the pool
};

}  // namespace Quellex
