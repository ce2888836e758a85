#pragma once

#include <cstddef>

namespace Quellex {

// Gives a limit that decides where something is written or cut: the small one in what tests/fuzz/run builds,
// else the usual one. Faults wait where a limit is just reached, and chance hardly gets to the usual ones.
constexpr size_t usualOrSmall([[maybe_unused]] size_t usual, [[maybe_unused]] size_t small) {
#ifdef QUELLEX_SMALL_LIMITS
  return small;
#else
  return usual;
#endif
}

}  // namespace Quellex
