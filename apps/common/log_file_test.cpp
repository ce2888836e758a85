#include "apps/common/log_file.h"

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "gmock/gmock.h"

namespace Quellex {
namespace {

TEST(LogFile, BeginsAnewOnceItIsAboveItsLimit) {
  const TestFolder folder;
  const std::string path = folder / "log.txt";
  const std::string older = folder / "log0.txt";
  LogFile log(path, older, 1000);

  writeStringToFile("outdated", older);
  writeStringToFile(std::string(1000, 'x'), path);
  EXPECT_TRUE(log.write("still in the old file"));
  EXPECT_EQ(readFile(older), "outdated");

  EXPECT_TRUE(log.write("first of the new"));
  EXPECT_THAT(*readFile(older), testing::EndsWith(" : still in the old file\n"));
  EXPECT_THAT(*readFile(path), testing::MatchesRegex("... ... .. ..:..:.. .... : first of the new\n"));
  EXPECT_FALSE(LogFile(folder / "missing/log.txt", older, 1000).write("lost"));
}

}  // namespace
}  // namespace Quellex
