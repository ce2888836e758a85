#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

#include "platform/clock.h"
#include "platform/file.h"

namespace Quellex::platform {

// A signal that one program holds under a name and that other programs of the same user
// can set. It is there as long as its holder lives, also when the holder is killed, so it
// tells a second start of a program that the first still runs. Once set it stays set.
class NamedSignal {
 public:
  enum class Creation { created, held, failed };

  // `held`: another holder, here or in another process, has the name. `failed`: errno
  // tells why. In both cases `signal` stays as it is.
  static Creation create(std::string_view name, std::unique_ptr<NamedSignal>& signal);
  ~NamedSignal();

  // True when the signal was set in time. Any number of threads may wait.
  bool wait(Timeout timeout = kForever);
  // Sets it without its name, so also when its file is gone, as after a logout.
  void raise() { raise(*state_); }

  // The side of the other programs. All are false when nobody holds the name.
  static bool exists(std::string_view name);
  static bool set(std::string_view name);
  static bool isSet(std::string_view name);
  // Waits until nobody holds the name any more; true when that came in time.
  static bool waitUntilGone(std::string_view name, Timeout timeout);

 private:
  using State = std::atomic<uint32_t>;

  NamedSignal(FileLock lock, State* state) : lock_(std::move(lock)), state_(state) {}
  static bool raise(State& state);

  FileLock lock_;
  State* state_;  // in a page of the file that all programs map
};

}  // namespace Quellex::platform
