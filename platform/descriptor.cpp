#include "platform/descriptor.h"

#include <errno.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cstdint>

namespace Quellex::platform {

bool Descriptor::reset(int value) {
  const int old = std::exchange(value_, value);
  if (old < 0) return true;
  // Destructors close while an error is on its way to the caller.
  const int before = errno;
  // Linux has closed the descriptor even when it reports an interruption.
  if (::close(old) != 0 && errno != EINTR) return false;
  errno = before;
  return true;
}

WakeUp::WakeUp() : event_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void WakeUp::wake() {
  const int before = errno;
  const uint64_t one = 1;
  // It fails only when the counter is full: then the descriptor is readable anyway.
  [[maybe_unused]] const ssize_t written = ::write(event_.get(), &one, sizeof one);
  errno = before;
}

bool WakeUp::clear() {
  uint64_t count = 0;
  return ::read(event_.get(), &count, sizeof count) == sizeof count;
}

}  // namespace Quellex::platform
