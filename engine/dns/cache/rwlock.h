#pragma once

#include <atomic>
#include <mutex>
#include <shared_mutex>

namespace Quellex {

// A reader/writer lock at which new readers queue behind a waiting writer, so that busy readers can't
// keep out the thread that stores. No hold may be nested. Use it through std::shared_lock and
// std::lock_guard.
class dns_rwlock {
 public:
  void lock() {
    const std::lock_guard first(gate_);
    writerWaits_ = true;
    lock_.lock();
    writerWaits_ = false;
  }
  void unlock() { lock_.unlock(); }

  void lock_shared() {
    if (writerWaits_) const std::lock_guard behindWriter(gate_);
    lock_.lock_shared();
  }
  void unlock_shared() { lock_.unlock_shared(); }

 private:
  std::mutex gate_;
  std::atomic<bool> writerWaits_ = false;
  std::shared_mutex lock_;
};

}  // namespace Quellex
