#pragma once

#include <memory>
#include <mutex>
#include <utility>

namespace Quellex {

// A value that is read all the time and replaced whole. A reader takes the
// pointer once, uses that version for as long as it likes and waits for nobody;
// a writer builds the next version aside and publishes it in one step. Both may
// come from any thread. The last reader of an old version destroys it.
//
// Two writers that each build on what they read must take turns by a lock of
// their own, or one loses its change.
template <class T>
class Published {
 public:
  using Pointer = std::shared_ptr<const T>;

  explicit Published(Pointer first = std::make_shared<const T>()) : current_(std::move(first)) {}

  // Never null unless null was published.
  Pointer get() const {
    const std::lock_guard lock(mutex_);
    return current_;
  }

  void set(Pointer next) {
    {
      const std::lock_guard lock(mutex_);
      current_.swap(next);
    }
    // The old version, when nobody reads it, is destroyed here, outside the lock.
  }
  void set(T next) { set(std::make_shared<const T>(std::move(next))); }

 private:
  // Not std::atomic<std::shared_ptr>: the thread sanitizer faults its g++ 12 form.
  mutable std::mutex mutex_;
  Pointer current_;
};

}  // namespace Quellex
