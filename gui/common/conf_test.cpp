#include "gui/common/conf.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include "gmock/gmock.h"
#include "gui/common/test_support.h"

namespace Quellex {
namespace {

class ConfTest : public InstallFolderTest {
 protected:
  Conf loaded(std::string_view text) {
    write("a.conf", text);
    Conf conf;
    conf.ConfigFile(pathOf("a.conf"));
    conf.Load();
    return conf;
  }
  unsigned permissions() const {
    struct stat status {};
    ::stat(pathOf("a.conf").c_str(), &status);
    return status.st_mode & 0777;
  }
};

TEST_F(ConfTest, ReadsWhatTheOtherProgramsRead) {
  const std::pair<std::string, std::string> cases[] = {
      {"k=b=c", "b=c"},
      {"# comment\n  K = v  \n", "v"},
      {"a=1\rk=2\r\n", "2"},
      {"k = 1\nK = 2\n", "2"},
      {"k = a,\\\n# between\n  b\n", "a,b"},
      {"a = 1\\\nk = 2\n", ""},
      {"  # k = 1\n", ""},
      {"k = caf\xe9\n", "café"},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(loaded(text).GetValue("k"), value) << text;
}

TEST_F(ConfTest, BothWritersChangeOnlyTheValue) {
  struct Case {
    std::string before, value, after;
  };
  const Case cases[] = {
      {"k=1\r\nfoo\r\nk=2", "9", "k=9\r\nk=9\r\n"},
      {"# caf\xc3\xa9\n\n  K  =  1\n   \n  # indented\n", "9",
       "# caf\xc3\xa9\n\n  K  =  9\n\n  # indented\n"},
      {"k =\n", "é", "k = \xe9\n"},
      {"k = a,\\\n# between\n b\nz=1\n", "9", "k = 9\n# between\nz=1\n"},
      {"k = a,\\\n b \n", "a,b", "k = a,\\\n b \n"},
      {"k = 1\nk = '2'\n", "2", "k = 1\nk = '2'\n"},
      {"a = 1\\", "9", "a = 1\r\nk=9\r\n"},
      {"z=1\n", "9", "z=1\nk=9\n"},
      {"k=1\n", "", "k=\n"},
  };
  for (const Case& c : cases) {
    Conf conf = loaded(c.before);
    conf.SetValue("k", c.value);
    conf.Save();
    EXPECT_EQ(read("a.conf"), c.after) << c.before;
    EXPECT_FALSE(conf.changedOnDisk());

    loaded(c.before).WriteValue("k", c.value);
    EXPECT_EQ(read("a.conf"), c.after) << c.before;
  }
}

TEST_F(ConfTest, CreatesAMissingFileWithItsKeysInOrder) {
  Conf conf;
  conf.ConfigFile(pathOf("a.conf"));
  conf.Load();
  conf.Save();
  EXPECT_EQ(read("a.conf"), "(missing)");
  conf.SetValue("b", "2");
  conf.SetValue("empty", "");
  conf.SetValue("A", "1");
  conf.Save();
  conf.WriteValue("written", "");
  EXPECT_EQ(read("a.conf"), "A=1\r\nb=2\r\nwritten=\r\n");
  EXPECT_FALSE(conf.Exists("written"));
  EXPECT_TRUE(conf.changedOnDisk());
}

TEST_F(ConfTest, RefusesValuesThatWouldReachIntoOtherLines) {
  Conf conf = loaded("k=1\n");
  for (const char* value : {"a\nb=c", "a\rb", "a\\", "a\\ "}) {
    EXPECT_THROW(conf.SetValue("k", value), RaisedError) << value;
    EXPECT_THROW(conf.WriteValue("k", value), RaisedError) << value;
  }
  EXPECT_EQ(conf.GetValue("k") + read("a.conf"), "1k=1\n");
}

TEST_F(ConfTest, APasswordMakesTheFilePrivate) {
  Conf conf = loaded("proxy_userpwd =\n");
  ::chmod(pathOf("a.conf").c_str(), 0644);
  conf.Save();
  EXPECT_EQ(permissions(), 0644);
  conf.WriteValue("proxy_host", "web.example:81");
  EXPECT_EQ(permissions(), 0644);
  for (const auto& [key, value] :
       {std::pair("proxy_userpwd", "ann:32"), {"proxy_host", "ann:secret@web.example"}}) {
    conf = loaded("k=1\n");
    ::chmod(pathOf("a.conf").c_str(), 0644);
    conf.WriteValue(key, value);
    EXPECT_EQ(permissions(), 0600) << key;
  }
}

TEST_F(ConfTest, AFailedSaveIsRaisedAndLeavesTheFile) {
  Conf conf = loaded("k=1\n");
  conf.SetValue("k", std::string(100, 'x'));
  platform::OtherProcess onFullDisk([&] {
    const rlimit limit{50, 50};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &limit);
    try {
      conf.Save();
    } catch (const RaisedError& error) {
      return error.what() == pathOf("a.conf: File too large") ? 0 : 1;
    }
    return 2;
  });
  EXPECT_EQ(onFullDisk.exitCode(), 0);
  EXPECT_EQ(read("a.conf"), "k=1\n");
}

TEST_F(ConfTest, KillsDuringASaveLeaveTheFileWhole) {
  const std::string comment = "# " + std::string(100'000, 'c') + "\n";
  Conf conf = loaded(comment + "k=0\n");
  for (int kill = 0; kill < 100; ++kill) {
    platform::OtherProcess writer([&] {
      for (int round = 0;; ++round) {
        conf.SetValue("k", round % 2 ? "0" : "1");
        conf.Save();
      }
      return 0;
    });
    ::usleep(100 * kill);
    writer.kill();
    const std::string text = read("a.conf");
    ASSERT_TRUE(text == comment + "k=0\n" || text == comment + "k=1\n");
  }
}

}  // namespace
}  // namespace Quellex
