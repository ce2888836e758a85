#include "platform/random.h"

#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace Quellex::platform {

uint32_t RandomNumbers::next() {
  if (left_ == 0) {
    if (::getentropy(drawn_.data(), sizeof drawn_) != 0)
      throw std::system_error(errno, std::system_category());
    left_ = drawn_.size();
  }
  return drawn_[--left_];
}

}  // namespace Quellex::platform
