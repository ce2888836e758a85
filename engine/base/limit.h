#pragma once

#include <cstddef>

namespace Quellex {

// A limit that decides where something is written or cut. What tests/fuzz/run builds has the small one, for
// faults wait where a limit is just reached, and chance hardly gets to the usual ones.
constexpr size_t usualOrSmall([[maybe_unused]] size_t usual, [[maybe_unused]] size_t small) {
#ifdef QUELLEX_SMALL_LIMITS
  return small;
#else
  return usual;
#endif
}

}  // namespace Quellex
