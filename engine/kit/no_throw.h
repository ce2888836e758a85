#pragma once

#include <new>

#include "engine/kit/result.h"

namespace Quellex {

// Does the work of one of the kit's calls and returns its result. Nothing thrown
// leaves the kit.
template <typename Work>
int noThrow(Work work) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return ZENDO_NO_MEMORY;
  } catch (...) {
    return ZENDO_FAILED;
  }
}

}  // namespace Quellex
