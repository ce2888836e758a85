// Moves the statistics between their tables and files.
#pragma once

#include <cstddef>

#include "engine/zendo/stat_table.h"

namespace Quellex {

// Writes one partition into a new file of the context's folder and starts its counts
// again at 0. Does nothing when the context has no folder.
void zendo_save_full_partition(const zendo_context& context, StatTable& table, size_t partition);

}  // namespace Quellex
