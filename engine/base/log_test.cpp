/*
 * Checks the debug log by the return value of each call and by the files it leaves in a test
 * folder, and checks that elapsed time holds for long spans and for a start in the future.
 */
#include "engine/base/log.h"

#include <gmock/gmock.h>

#include "engine/base/clock.h"
#include "engine/base/files.h"
#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

TEST(Log, WritesUpToItsLevel) {
  const TestFolder folder;
  QXLog log;
  EXPECT_EQ(debugLog(log, 0, "lost: no target yet\n"), 0);
  log.setTarget(folder.path(), "STDOUT");  // only the exact name is the standard output
  log.setVerboseLevel(5);
  // The 9 counts "rules 12" and its line end, not the time and thread number that the file also
  // gets.
  EXPECT_EQ(debugLog(log, 5, "rules %d\n", 12), 9);
  EXPECT_EQ(debugLog(log, 6, "too much\n"), 0);
  log.setVerboseLevel(-1);
  EXPECT_EQ(debugLog(log, 0, "silenced\n"), 0);

  // "Mon Dec 14 07:21:42 2026 0000A1B2 rules 12"
  EXPECT_THAT(
      readFile(folder / "STDOUT").value_or(""),
      testing::MatchesRegex("[A-Z][a-z][a-z] [A-Z][a-z][a-z] [ 0-9][0-9] [0-9:]+ [0-9]+ "
                            "[0-9A-F][0-9A-F][0-9A-F][0-9A-F][0-9A-F][0-9A-F][0-9A-F][0-9A-F] rules 12\n"));
}

TEST(Log, FileCanBeMovedBetweenLines) {
  const TestFolder folder;
  QXLog log;
  log.setTarget(folder.path(), "engine.log");
  debugLog(log, 0, "%s", std::string(3000, 'x').c_str());
  ASSERT_TRUE(replaceFile(folder / "engine.log", folder / "old.log"));
  // The first file was renamed, so this line must create a new one under the old name.
  debugLog(log, 0, "second\n");
  EXPECT_THAT(readFile(folder / "old.log").value_or(""), testing::EndsWith(std::string(3000, 'x')));
  EXPECT_THAT(readFile(folder / "engine.log").value_or(""), testing::EndsWith(" second\n"));

  log.setTarget(folder / "missing", "engine.log");
  EXPECT_EQ(debugLog(log, 0, "dropped\n"), 0);
}

TEST(Clock, MeasuresElapsedTime) {
  TimeOfDay start = getTimeOfDay();
  start.seconds -= 10000;  // more than 32 bits of microseconds
  EXPECT_GE(elapsedMicros(start), 10'000'000'000u);
  EXPECT_LT(elapsedMicros(start), 10'060'000'000u);
  // The start now lies about 10000 seconds ahead; the unsigned result must stop at 0 and not wrap
  // to a huge number.
  start.seconds += 20000;
  EXPECT_EQ(elapsedMicros(start), 0u);
}

}  // namespace
}  // namespace Quellex
