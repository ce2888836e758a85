#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

// The statistics files that wait in the temporary folder for their upload.
namespace Quellex {

// Those whose names begin so. The folder may be one that all programs use, so only names like
// "mstat4f0Zq1Bc.gz" and "error4f0Zq1Bc.gz" are ours.
std::vector<std::filesystem::path> listStatisticsFiles(const std::filesystem::path& folder,
                                                       std::string_view prefix = {});

// Whether it has waited for a day.
bool isOldStatisticsFile(const std::filesystem::path& file);
void removeOldStatistics(const std::filesystem::path& folder);

}  // namespace Quellex
