#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace Quellex::platform {

// Numbers that nobody can foretell, from the system's source. For one thread at a time.
class RandomNumbers {
 public:
  // Throws std::system_error when the system has no such source.
  uint32_t next();

 private:
  std::array<uint32_t, 64> drawn_;
  size_t left_ = 0;
};

}  // namespace Quellex::platform
