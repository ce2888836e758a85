#include "gui/common/procedures.h"

#include "gmock/gmock.h"
#include "gui/common/console_log.h"
#include "gui/common/scan_time.h"
#include "gui/common/test_support.h"
#include "platform/process.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

TEST(Procedures, DividesACommandLine) {
  const CommandLine line(R"( -install "a path"x b"c "" "open end)");
  EXPECT_THAT(line.arguments(), ElementsAre("-install", "a path", "x", "bc", "", "open end"));
  EXPECT_EQ(line.GetArg(0) + line.GetArg(1) + line.GetArg(7), "-install");
}

TEST(Procedures, EditsTexts) {
  EXPECT_EQ(ReplaceParam("%1% %1", 50), "50% %1");
  EXPECT_EQ(StripCommentPrefix("# a") + StripCommentPrefix("#b"), "a#b");
  EXPECT_EQ(StripLastChar("café") + StripLastChar(""), "caf");
}

TEST(Procedures, ScramblesPasswords) {
  constexpr SiteSettings::Key11 kKey = {'A', 'B', 'C', 'D', 'E', 'F', 'G', 'H', 'I', 'J', 'K'};
  EXPECT_EQ(ScramblePassword(kKey, "p"), "32");
  EXPECT_EQ(ScramblePassword(kKey, "xCy"), "3A003D");
  EXPECT_EQ(UnscramblePassword(kKey, ScramblePassword(kKey, "longer than 11: é€")), "longer than 11: é€");
  EXPECT_EQ(UnscramblePassword(kKey, "3a0"), "xC");
  EXPECT_EQ(UnscramblePassword(kKey, "3a003"), "xC");
}

TEST(ScanTime, ReadsWhatItWrites) {
  const auto time = parseDateTime("03/07/2004 09:05:00");
  ASSERT_TRUE(time);
  EXPECT_EQ(dateTimeText(*time), "03/07/2004 09:05:00");
  EXPECT_EQ(parseDateTime("03/07/04 09:05:00"), time);
  for (const char* text : {"", "never", "13/07/2004 09:05:00", "03/07/2004 09:05:00 x"}) {
    EXPECT_EQ(parseDateTime(text), std::nullopt) << text;
  }
  const std::pair<const char*, int> intervals[] = {
      {"30", 30}, {"3600", 1440}, {"86400", 1440}, {"", 1440}, {"daily", 1440}};
  for (const auto& [text, minutes] : intervals) EXPECT_EQ(scanInterval(text).count(), minutes) << text;
}

using ProceduresTest = InstallFolderTest;

TEST_F(ProceduresTest, TheLogBeginsAfreshBeyondItsSize) {
  write("console.txt", std::string(50'000, 'x'));
  WriteLog("one");
  EXPECT_GT(read("console.txt").size(), 50'000);
  WriteTrace("not at level 0");
  LogError("Save", RaisedError::typeMismatch());
  EXPECT_THAT(read("console.txt"),
              MatchesRegex("../../.... ..:..:.. : Save\\(\\) Error 13 : Type mismatch\r\n"));
}

TEST_F(ProceduresTest, OnlyTheInstallFoldersOwnProgramIsFound) {
  ASSERT_TRUE(platform::copyFile("/bin/sleep", pathOf("qxrelay")));
  ASSERT_TRUE(platform::copyFile("/bin/sleep", pathOf("conf/qxrelay")));
  auto stranger = platform::ChildProcess::start({.words = {pathOf("conf/qxrelay"), "100"}});
  int id = -1;
  EXPECT_FALSE(FindProcess("qxrelay", id));
  stranger->kill();
  stranger->wait();

  ASSERT_TRUE(ShellOpen("qxrelay", "100", home_));
  ASSERT_TRUE(FindProcess("qxrelay", id));
  EXPECT_FALSE(WaitForExit(id, 1));
  EXPECT_TRUE(KillProcess(id));
  EXPECT_TRUE(WaitForExit(id, 0));
}

TEST_F(ProceduresTest, DocumentsAndAddressesGoToTheDesktopAsOneWord) {
  ASSERT_TRUE(
      platform::writeFile(pathOf("xdg-open"), "#!/bin/sh\necho \"$#:$1\" >\"$QUELLEX_HOME/opened\"\n", 0700));
  ASSERT_TRUE(platform::writeFile(pathOf("-a; b.txt"), "executable, but a text", 0700));
  const std::string searchPath = ::getenv("PATH");
  ::setenv("PATH", home_.c_str(), 1);
  EXPECT_FALSE(ShellOpen("missing.txt", "", home_));
  EXPECT_TRUE(ShellOpen("-a; b.txt", "", home_));
  EXPECT_TRUE(platform::comesTrue([&] { return read("opened") == "1:" + pathOf("-a; b.txt\n"); }));
  EXPECT_TRUE(ShellOpen("http://a.invalid/?x=$(y)&z"));
  EXPECT_TRUE(platform::comesTrue([&] { return read("opened") == "1:http://a.invalid/?x=$(y)&z\n"; }));
  ::setenv("PATH", searchPath.c_str(), 1);
}

}  // namespace
}  // namespace Quellex
