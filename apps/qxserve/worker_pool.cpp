#include "apps/qxserve/worker_pool.h"

#include <algorithm>
#include <system_error>

namespace Quellex {
namespace {

constexpr platform::Timeout kPatience = std::chrono::milliseconds(100);

}  // namespace

WorkerPool::WorkerPool(size_t workers, size_t limit) : limit_(limit) {
  while (workers_.size() < workers) workers_.emplace_back(&WorkerPool::work, this);
}

void WorkerPool::submit(Job job) {
  {
    const std::lock_guard lock(mutex_);
    queue_.push_back({std::move(job), platform::monotonicMicroseconds()});
  }
  changed_.notify_one();
}

platform::Timeout WorkerPool::growWhenStuck() {
  {
    const std::lock_guard lock(mutex_);
    if (queue_.empty() || workers_.size() >= limit_) return platform::kForever;
    const platform::Timeout waited(platform::monotonicMicroseconds() - queue_.front().since);
    if (waited < kPatience) return kPatience - waited;
  }
  try {
    const size_t more = std::min(2 * workers_.size(), limit_);
    while (workers_.size() < more) workers_.emplace_back(&WorkerPool::work, this);
  } catch (const std::system_error&) {
    // No thread to be had: the workers there are go on.
  }
  return kPatience;
}

void WorkerPool::stop() {
  {
    const std::lock_guard lock(mutex_);
    stopped_ = true;
  }
  changed_.notify_all();
  for (std::thread& worker : workers_) worker.join();
  workers_.clear();
}

void WorkerPool::work() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return stopped_ || !queue_.empty(); });
    if (stopped_) return;
    const Job job = std::move(queue_.front().job);
    queue_.pop_front();
    lock.unlock();
    job();
    lock.lock();
  }
}

}  // namespace Quellex
