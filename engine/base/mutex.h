#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace Quellex {

// The engine's reader/writer lock. Any number of readers hold it together, a
// writer holds it alone. Readers never queue behind a waiting writer, so shared
// claims nest; a writer waits until no reader is left. For that reason guard
// nothing with it that is read all the time: publish such things whole, through
// `Published`.
//
// A thread that holds the lock must not claim it exclusively, and one that
// holds it exclusively must not claim it at all: such a claim waits for ever.
class QXMutex {
 public:
  enum Access { Exclusive, Shared };

  // Holds the lock until it is released or destroyed. It can be moved, also to
  // another thread, which then gives the lock back.
  class [[nodiscard]] Claim {
   public:
    Claim() = default;
    Claim(Claim&& other) noexcept : mutex_(std::exchange(other.mutex_, nullptr)), access_(other.access_) {}
    Claim& operator=(Claim&& other) noexcept {
      if (this != &other) {
        release();
        mutex_ = std::exchange(other.mutex_, nullptr);
        access_ = other.access_;
      }
      return *this;
    }
    ~Claim() { release(); }

    // False when a try failed, and after release.
    explicit operator bool() const { return mutex_ != nullptr; }
    void release() {
      if (QXMutex* mutex = std::exchange(mutex_, nullptr)) mutex->release(access_);
    }

   private:
    friend class QXMutex;
    Claim(QXMutex* mutex, Access access) : mutex_(mutex), access_(access) {}

    QXMutex* mutex_ = nullptr;
    Access access_ = Shared;
  };

  QXMutex() = default;
  QXMutex(const QXMutex&) = delete;
  QXMutex& operator=(const QXMutex&) = delete;

  // Waits until the lock is held.
  Claim claim(Access access) {
    if (!enter(access)) wait(access);
    return Claim(this, access);
  }

  // Never waits; the claim is false when the lock can't be had at once.
  Claim tryClaim(Access access) { return Claim(enter(access) ? this : nullptr, access); }

 private:
  static constexpr int32_t kWriter = -1;

  bool enter(Access access) {
    int32_t holders = holders_.load(std::memory_order_relaxed);
    if (access == Exclusive) {
      return holders == 0 && holders_.compare_exchange_strong(holders, kWriter, std::memory_order_acquire);
    }
    while (holders != kWriter) {
      if (holders_.compare_exchange_weak(holders, holders + 1, std::memory_order_acquire)) return true;
    }
    return false;
  }
  void wait(Access access);
  void release(Access access) {
    if (access == Exclusive) {
      holders_.store(0);
    } else if (holders_.fetch_sub(1) > 1) {
      return;
    }
    holders_.notify_all();
  }

  std::atomic<int32_t> holders_{0};  // readers inside, or kWriter
};

// A value that can only be reached through its lock:
//
//   Guarded<History> history_;
//   auto history = history_.write();
//   history->add(word);
//
// Keep the guard only for as long as the value is used. What holds for QXMutex
// about nesting holds here.
template <class T>
class Guarded {
 public:
  template <class U>
  class [[nodiscard]] Access {
   public:
    // False only when tryWrite failed.
    explicit operator bool() const { return static_cast<bool>(claim_); }
    U* operator->() const { return value_; }
    U& operator*() const { return *value_; }

   private:
    friend class Guarded;
    Access(QXMutex::Claim claim, U* value) : claim_(std::move(claim)), value_(value) {}

    QXMutex::Claim claim_;
    U* value_;
  };

  template <class... Args>
  explicit Guarded(Args&&... args) : value_(std::forward<Args>(args)...) {}

  Access<const T> read() const { return {mutex_.claim(QXMutex::Shared), &value_}; }
  Access<T> write() { return {mutex_.claim(QXMutex::Exclusive), &value_}; }
  Access<T> tryWrite() { return {mutex_.tryClaim(QXMutex::Exclusive), &value_}; }

 private:
  mutable QXMutex mutex_;
  T value_;
};

}  // namespace Quellex
