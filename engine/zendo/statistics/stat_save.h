// Moves the statistics between their tables and files.
#pragma once

#include <cstddef>

#include "engine/zendo/statistics/stat_table.h"

namespace Quellex {

// Writes one partition into a new file of the statistics' folder and starts its counts
// again at 0. Does nothing when the statistics have no folder.
void zendo_save_full_partition(const Statistics& statistics, StatTable& table, size_t partition);

// What the owner set for the regular or the long interval.
zendo_save_options zendo_interval_options(const StatTable& table, bool isLong);

// The work of zendo_calculate_save_statistics, zendo_load_statistics, zendo_start_savethread and
// zendo_stop_savethread. The first two may throw.
int zendo_save_table(const Statistics& statistics, StatTable& table, const std::string& path,
                     const zendo_save_options& options);
int zendo_load_tables(const Statistics& statistics, const std::string& path,
                      const zendo_load_options& options);
int zendo_start_saving(Statistics& statistics, const std::string& folder, int interval, int long_interval,
                       std::function<void()> notify);
int zendo_stop_saving(Statistics& statistics);

}  // namespace Quellex
