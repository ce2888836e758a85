#pragma once

#include <cstdint>

namespace Quellex::platform {

// Bytes that programs could take now without swapping; the file cache counts as free. 0 when the
// kernel doesn't tell.
uint64_t availableMemory();

}  // namespace Quellex::platform
