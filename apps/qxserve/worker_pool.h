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

// Standing threads that take turns: one looks for jobs, the others do them. Who finds a job does it
// at once and leaves the looking to an idle thread, so that no job waits for a second thread to wake
// up. While all others are busy the looking goes on and jobs queue up, in order.
class WorkerPool {
 public:
  using Job = std::function<void()>;
  // Waits for something to do, at most this long. Gives a job, or nothing when there was none or it
  // is done already. Called by one thread at a time.
  using Finder = std::function<Job(platform::Timeout patience)>;

  // Jobs may wait for the network for seconds. When one has stood in the queue for a while the
  // threads are doubled, up to the limit. There are two at least.
  WorkerPool(Finder finder, size_t threads, size_t limit);
  ~WorkerPool() { stop(); }

  // Drops the jobs that have not begun and waits for the others. The caller sees to it that the
  // finder returns.
  void stop();

 private:
  struct Waiting {
    Job job;
    int64_t since;  // monotonic microseconds
  };
  using Lock = std::unique_lock<std::mutex>;

  void addThreads(size_t total);
  void work();
  Job findJob(Lock& lock);
  Job takeFirst();
  platform::Timeout growWhenStuck();

  const Finder finder_;
  const size_t limit_;
  std::mutex mutex_;  // held for all that follows, but never while a job or the finder runs
  std::condition_variable changed_;
  std::deque<Waiting> queue_;
  bool finding_ = false;
  size_t idle_ = 0;
  bool stopped_ = false;
  std::vector<std::thread> threads_;
};

}  // namespace Quellex
