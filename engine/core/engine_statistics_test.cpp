/*
 * Checks the columns of API results, the keys that reach a written file and the removal of old
 * statistics files. The tests use real files in a temporary folder and read names and contents
 * back, without starting an engine.
 */
#include "engine/core/engine_statistics.h"

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/base/test_folder.h"
#include "engine/options/settings.h"
#include "engine/update/statistics_files.h"

namespace Quellex {
namespace {

// The order of a directory listing is unspecified, so several names must be compared without
// regard to order.
std::vector<std::string> filesOf(const TestFolder& folder) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
    names.push_back(entry.path().filename());
  }
  return names;
}

TEST(EngineStatistics, ResultsHaveTheirColumns) {
  const std::pair<int, size_t> columns[] = {{0, 0},      {1004, 4},   {1009, 9}, {10011, 11},
                                            {10016, 12}, {10019, 15}, {1, 16},   {42, 19}};
  // The pairs include both sides of gaps in the numbers, 10011 and 10016, and 42 as an unknown
  // result.
  for (const auto& [result, column] : columns) EXPECT_EQ(apiStatColumn(result), column) << result;
}

TEST(EngineStatistics, RecordsNameConditionAndInstallation) {
  const TestFolder folder;
  QXLog log;
  EngineSettings settings;
  settings.folders.temporary = folder.path();
  // Without this option saveAssertions writes nothing. No message table is prepared either, which
  // is why exactly one file is expected.
  settings.statistics.enable_status_upload = true;
  EngineStatistics statistics(log, "0123abcd");
  // This condition has the last name in the list, so a name lost or added before it would show up
  // here.
  statistics.recordAssertion(Assertion::messageNotEnglish, true);
  statistics.recordApiStat("ENGINITIALIZE", 1008, 1);
  statistics.saveAssertions(settings);

  const auto files = filesOf(folder);
  ASSERT_EQ(files.size(), 1u);
  EXPECT_THAT(files[0], testing::StartsWith("error"));
  const std::string content = gzbfReadFile(folder / files[0]).value_or("");
  EXPECT_THAT(content, testing::HasSubstr("ASSERTMSGNONENGLISH_0123abcd_6.5.2"));
  EXPECT_THAT(content, testing::HasSubstr("APIENGINITIALIZE_0123abcd_6.5.2"));
}

TEST(EngineStatistics, FilesThatNobodyFetchedGoAfterADay) {
  const TestFolder folder;
  for (const char* name :
       {"mstatOld4f0Zq.gz", "errorOld4f0Zq.gz", "mstatNew4f0Zq.gz", "otherOld4f0Zq.gz", "errors-Old.gz"}) {
    std::ofstream(folder / name) << "x";
    if (std::string(name).find("Old") == std::string::npos) continue;
    // Only names with "Old" are set back by a day; the others keep the time of their creation.
    std::filesystem::last_write_time(folder / name,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(24));
  }
  // Age alone is not enough for removal: otherOld4f0Zq.gz has another prefix, errors-Old.gz only
  // starts like a statistics file, and both stay although they are a day old.
  removeOldStatistics(folder.path());
  EXPECT_THAT(filesOf(folder),
              testing::UnorderedElementsAre("mstatNew4f0Zq.gz", "otherOld4f0Zq.gz", "errors-Old.gz"));
}

}  // namespace
}  // namespace Quellex
