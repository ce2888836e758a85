// The statistics as text for people: the work of zendo_export_current_statistics and
// zendo_export_statistics_file.
#pragma once

#include <cstdio>
#include <string>

#include "engine/zendo/statistics/stat_table.h"

namespace Quellex {

int zendo_export_tables(const Statistics& statistics, std::FILE* stream, zendo_export_reset reset,
                        const zendo_record_callback& filter);
int zendo_export_file(const std::string& path, std::FILE* stream, const zendo_record_callback& filter);

}  // namespace Quellex
