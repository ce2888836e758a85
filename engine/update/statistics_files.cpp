#include "engine/update/statistics_files.h"

#include "platform/clock.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr int64_t kTicksPerSecond = 10'000'000;  // of change stamps
constexpr int64_t kKeptSeconds = 86399;

bool isStatisticsFile(std::string_view name) {
  constexpr size_t kLength = std::string_view("mstatXXXXXXXX.gz").size();
  return name.size() == kLength && name.ends_with(".gz") &&
         (name.starts_with("mstat") || name.starts_with("error"));
}

}  // namespace

std::vector<std::filesystem::path> listStatisticsFiles(const std::filesystem::path& folder,
                                                       std::string_view prefix) {
  std::vector<std::filesystem::path> files;
  for (const std::string& name : platform::listFolder(folder).value_or(std::vector<std::string>())) {
    if (isStatisticsFile(name) && name.starts_with(prefix)) files.push_back(folder / name);
  }
  return files;
}

bool isOldStatisticsFile(const std::filesystem::path& file) {
  const auto status = platform::fileStatus(file);
  return status && status->changeStamp < platform::wallTicks() - kKeptSeconds * kTicksPerSecond;
}

void removeOldStatistics(const std::filesystem::path& folder) {
  for (const std::filesystem::path& file : listStatisticsFiles(folder)) {
    if (isOldStatisticsFile(file)) platform::removeFile(file);
  }
}

}  // namespace Quellex
