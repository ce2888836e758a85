/*
 * Runs the threads of the pool, which share one queue and one mutex. In work() a thread either
 * looks for jobs through findJob(), takes a queued one or sleeps. The looking thread leaves with
 * the first job once someone idle can replace it, and wakes that one before it begins.
 */
#include "apps/qxserve/worker_pool.h"

#include <algorithm>
#include <system_error>

namespace Quellex {
namespace {

constexpr platform::Timeout kPatience = std::chrono::milliseconds(100);

}  // namespace

WorkerPool::WorkerPool(Finder finder, size_t threads, size_t limit)
    : finder_(std::move(finder)), limit_(std::max<size_t>(limit, 2)) {
  const Lock lock(mutex_);
  addThreads(std::max<size_t>(threads, 2));
}

void WorkerPool::addThreads(size_t total) {
  while (threads_.size() < std::min(total, limit_)) threads_.emplace_back(&WorkerPool::work, this);
}

void WorkerPool::stop() {
  {
    // Once this is set under the lock, findJob() adds no more threads, so the list can be joined
    // without it. Holding it would keep the threads from ending.
    const Lock lock(mutex_);
    stopped_ = true;
  }
  changed_.notify_all();
  for (std::thread& thread : threads_) thread.join();
  threads_.clear();
}

void WorkerPool::work() {
  Lock lock(mutex_);
  while (!stopped_) {
    if (finding_ && queue_.empty()) {
      ++idle_;
      changed_.wait(lock);
      --idle_;
      continue;
    }
    const bool leavesFinding = !finding_;
    // When another thread is looking, the check above has made sure that the queue isn't empty.
    const Job job = finding_ ? takeFirst() : findJob(lock);
    lock.unlock();
    if (leavesFinding) changed_.notify_one();
    if (job) job();
    lock.lock();
  }
}

// Returns when there is an idle thread to go on looking.
WorkerPool::Job WorkerPool::findJob(Lock& lock) {
  finding_ = true;
  while (!stopped_ && (queue_.empty() || idle_ == 0)) {
    const platform::Timeout patience = growWhenStuck();
    lock.unlock();
    Job found = finder_(patience);
    lock.lock();
    if (found) queue_.push_back({std::move(found), platform::monotonicMicroseconds()});
  }
  finding_ = false;
  return stopped_ ? Job() : takeFirst();
}

WorkerPool::Job WorkerPool::takeFirst() {
  Job job = std::move(queue_.front().job);
  queue_.pop_front();
  return job;
}

// Gives the time after which to look again.
platform::Timeout WorkerPool::growWhenStuck() {
  if (queue_.empty() || threads_.size() >= limit_) return platform::kForever;
  const platform::Timeout waited(platform::monotonicMicroseconds() - queue_.front().since);
  // A job that has waited 30 ms is looked at again in 70. After 100 ms, 8 threads become 16, or as
  // many as the limit allows.
  if (waited < kPatience) return kPatience - waited;
  try {
    addThreads(2 * threads_.size());
  } catch (const std::system_error&) {
    // No thread to be had: those there are go on.
  }
  return kPatience;
}

}  // namespace Quellex
