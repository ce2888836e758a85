#include "platform/sync.h"

#include <algorithm>

namespace Quellex::platform {

namespace {

template <typename Predicate>
bool waitUntil(std::condition_variable& condition, std::unique_lock<std::mutex>& lock, Timeout timeout,
               Predicate predicate) {
  if (timeout != kForever) return condition.wait_until(lock, Deadline(timeout).end(), predicate);
  condition.wait(lock, predicate);
  return true;
}

}  // namespace

Semaphore::Semaphore(int32_t initial, int32_t maximum) : units_(initial), maximum_(maximum) {}

bool Semaphore::acquire(Timeout timeout) {
  std::unique_lock lock(mutex_);
  if (!waitUntil(freed_, lock, timeout, [this] { return units_ > 0; })) return false;
  --units_;
  return true;
}

bool Semaphore::release(int32_t units) {
  std::lock_guard lock(mutex_);
  if (units < 0 || units > maximum_ - units_) return false;
  units_ += units;
  if (units == 1) {
    freed_.notify_one();
  } else {
    freed_.notify_all();
  }
  return true;
}

void Event::set() {
  std::lock_guard lock(mutex_);
  set_ = true;
  changed_.notify_all();
}

void Event::reset() {
  std::lock_guard lock(mutex_);
  set_ = false;
}

bool Event::wait(Timeout timeout) {
  std::unique_lock lock(mutex_);
  return waitUntil(changed_, lock, timeout, [this] { return set_; });
}

bool Condition::wait(RecursiveMutex& mutex, Timeout timeout) {
  Waiter self;
  std::unique_lock lock(mutex_);
  waiters_.push_back(&self);
  // Whoever signals from here on needs mutex_ and finds this thread in the queue.
  mutex.unlock();
  const bool woken = waitUntil(self.wake, lock, timeout, [&self] { return self.woken; });
  if (!woken) waiters_.erase(std::find(waiters_.begin(), waiters_.end(), &self));
  lock.unlock();
  mutex.lock();
  return woken;
}

void Condition::signal() {
  std::lock_guard lock(mutex_);
  if (waiters_.empty()) return;
  wakeFirst();
}

void Condition::broadcast() {
  std::lock_guard lock(mutex_);
  while (!waiters_.empty()) wakeFirst();
}

void Condition::wakeFirst() {
  Waiter* waiter = waiters_.front();
  waiters_.pop_front();
  waiter->woken = true;
  waiter->wake.notify_one();
}

}  // namespace Quellex::platform
