#pragma once

#include <utility>

namespace Quellex::platform {

// Owns a file descriptor of the system and closes it.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int value) : value_(value) {}
  Descriptor(Descriptor&& other) noexcept : value_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~Descriptor() { reset(); }

  explicit operator bool() const { return value_ >= 0; }
  int get() const { return value_; }
  int release() { return std::exchange(value_, -1); }
  // False when closing the old descriptor reported an error; errno tells which.
  bool reset(int value = -1);

 private:
  int value_ = -1;
};

// A descriptor that another thread makes readable: put it among those that a
// loop polls, and the loop can be woken. A signal handler may call wake().
class WakeUp {
 public:
  WakeUp();
  void wake();
  // Makes it unreadable again; true when there was a wake-up since the last call.
  bool clear();
  int descriptor() const { return event_.get(); }

 private:
  Descriptor event_;
};

}  // namespace Quellex::platform
