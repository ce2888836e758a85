/*
 * Runs the typed getters and the report on real files: a test writes its text into a test folder,
 * loads it, then checks the returned values or the text of the log. The log is set to level 5,
 * without which the report would write nothing.
 */
#include "engine/options/configuration_file.h"

#include <gtest/gtest.h>

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

struct ConfigurationFile : testing::Test {
  void load(const std::string& text) {
    // A failed ASSERT leaves only this helper, and the test itself goes on.
    ASSERT_TRUE(writeStringToFile(text, folder / "file"));
    options.load(folder / "file");
  }
  std::string logged() { return readFile(folder / "log").value_or(""); }

  ConfigurationFile() {
    log.setTarget(folder.path(), "log");
    log.setVerboseLevel(5);
  }

  TestFolder folder;
  // Must stand before the options, which keep a reference to it.
  QXLog log;
  QXOptions options{log};
};

TEST_F(ConfigurationFile, TypedValues) {
  // The text starts with a UTF-8 byte order mark, which must not become part of the first name.
  load(
      "\xEF\xBB\xBFyes=yes\nloud=YES  # "
      "mine\nno='no'\nother=off\nempty=\nn=12abc\nword=abc\nhigh=500\nlow=-500");
  // The first three defaults are the opposite of the expected result, so a lookup that misses
  // would show.
  EXPECT_TRUE(options.getBool("yes", false));
  EXPECT_TRUE(options.getBool("loud", false));
  EXPECT_FALSE(options.getBool("no", true));
  EXPECT_TRUE(options.getBool("other", true));
  EXPECT_TRUE(options.getBool("empty", true));
  EXPECT_TRUE(options.getBool("missing", true));
  EXPECT_EQ(options.getInt("n", 1, -100, 100), 12);
  EXPECT_EQ(options.getInt("word", 1, -100, 100), 0);
  EXPECT_EQ(options.getInt("word", 1, 10, 100), 10);
  // The default 7 comes back although it is below the lower limit of 10.
  EXPECT_EQ(options.getInt("empty", 7, 10, 100), 7);
  EXPECT_EQ(options.getInt("high", 1, -100, 100), 100);
  EXPECT_EQ(options.getInt("low", 1, -100, 100), -100);
  EXPECT_EQ(options.getString("empty", "x"), "");
  EXPECT_EQ(options.getString("missing", "x"), "x");
  EXPECT_NE(logged().find("Option \"other\" has invalid value \"off\"."), std::string::npos);
}

TEST_F(ConfigurationFile, ReportsWhatItCouldNotUseButNoPassword) {
  load("no equals sign\nProxy_UserPwd me:secret\nproxy_password secret\nknown=1\nstrange=1");
  options.reportIgnoredLines([](std::string_view name) { return name == "known"; });
  const std::string report = logged();
  EXPECT_NE(report.find("incorrect syntax: no equals sign\n"), std::string::npos);
  EXPECT_NE(report.find("unrecognized option: strange\n"), std::string::npos);
  EXPECT_EQ(report.find("known\n"), std::string::npos);
  EXPECT_NE(report.find("incorrect syntax: Proxy_UserPwd\n"), std::string::npos);
  EXPECT_EQ(report.find("secret"), std::string::npos);

  options.reportIgnoredLines([](std::string_view) { return true; });
  // The second call accepts every name, so an unchanged log shows that the bad lines were
  // forgotten.
  EXPECT_EQ(logged(), report);  // each line once
}

}  // namespace
}  // namespace Quellex
