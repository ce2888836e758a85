#pragma once

#include <atomic>
#include <mutex>
#include <shared_mutex>

namespace Quellex {

// A reader/writer lock at which new readers queue behind a waiting writer, so that busy readers can't
// keep out the thread that stores. No hold may be nested. Use it through std::shared_lock and
// std::lock_guard.
//
// For who embeds the cache: a lock that prefers readers lets them pass a waiting writer, and only there a
// reader may take another shared hold. std::try_to_lock never waits.
class dns_rwlock {
 public:
  explicit dns_rwlock(bool prefersReaders = false) : prefersReaders_(prefersReaders) {}

  void lock() {
    const std::lock_guard first(gate_);
    writerWaits_ = true;
    lock_.lock();
    writerWaits_ = false;
  }
  bool try_lock() { return lock_.try_lock(); }
  void unlock() { lock_.unlock(); }

  void lock_shared() {
    if (writerWaits_ && !prefersReaders_) const std::lock_guard behindWriter(gate_);
    lock_.lock_shared();
  }
  bool try_lock_shared() { return (!writerWaits_ || prefersReaders_) && lock_.try_lock_shared(); }
  void unlock_shared() { lock_.unlock_shared(); }

 private:
  const bool prefersReaders_;
  std::mutex gate_;
  std::atomic<bool> writerWaits_ = false;
  std::shared_mutex lock_;
};

}  // namespace Quellex
