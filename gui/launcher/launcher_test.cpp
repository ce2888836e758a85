#include "gui/launcher/launcher.h"

#include <algorithm>

#include "gmock/gmock.h"
#include "gui/common/scan_time.h"
#include "gui/common/test_support.h"
#include "platform/user_folder.h"

namespace Quellex {
namespace {

using testing::HasSubstr;
using enum SenderLists::Mode;

using LauncherTest = InstallFolderTest;

TEST_F(LauncherTest, LogsItsSettings) {
  Launcher(pathOf("")).start();
  const std::string log = read("launcher.txt");
  const std::string entry = log.substr(log.find("Settings:"), log.size() - log.find("Settings:") - 1);
  EXPECT_EQ(std::ranges::count(entry, '\n'), 36);
  EXPECT_EQ(entry.size(), 720);
  EXPECT_THAT(entry, HasSubstr("\noe_scan = 1\noe_scan_frequency = 3600\nprotocol = smtp\n"));
}

TEST_F(LauncherTest, MovesASenderWhateverItsSpelling) {
  const std::string name = std::string(80, 'a') + "\xe9@x.example";
  write("conf/blocked_senders", "# comment\n" + name + " remark\n@B.example\n");
  EXPECT_EQ(Launcher(pathOf("")).AddSender("  " + std::string(80, 'A') + "é@X.example ", approve), "");
  EXPECT_EQ(read("conf/approved_senders"), name + "\r\n");
  EXPECT_EQ(read("conf/blocked_senders"), "b.example\r\n");
  EXPECT_EQ(read("conf/quellexme.txt"), "");
}

TEST_F(LauncherTest, AMarkInFrontOfASenderHidesNobody) {
  Launcher launcher(pathOf(""));
  EXPECT_EQ(launcher.AddSender("; bob@y.example", approve), "");
  EXPECT_EQ(launcher.AddSender("//eve@spam.example", block), "");
  EXPECT_EQ(launcher.AddSender("почта@friend.example", block), "");
  EXPECT_EQ(launcher.AddSender("Ann Lee", approve), "Please enter an email address or domain");
  EXPECT_EQ(read("conf/approved_senders"), "bob@y.example\r\n");
  EXPECT_EQ(read("conf/blocked_senders"), "@//eve@spam.example\r\nxn--80a1acny@friend.example\r\n");
}

TEST_F(LauncherTest, AListThatCannotBeReadStaysAndIsTold) {
  std::filesystem::create_symlink("approved_senders", pathOf("conf/approved_senders"));  // a loop
  EXPECT_THAT(Launcher(pathOf("")).AddSender("a@b", block), HasSubstr("approved_senders: Too many levels"));
  EXPECT_TRUE(std::filesystem::is_symlink(pathOf("conf/approved_senders")));
  EXPECT_EQ(read("conf/blocked_senders"), "a@b\r\n");
}

TEST_F(LauncherTest, ScansWhenTheIntervalHasPassed) {
  constexpr std::time_t kNow = 1'000'000;
  struct Case {
    std::string settings, lastScan;
    bool due;
  };
  const Case cases[] = {
      {"", "", true},
      {"", "never", true},
      {"", "913601", false},
      {"", "913600", true},
      {"", "1000000", false},
      {"", "1000001", true},
      {"oe_scan_frequency = 30", "998201", false},
      {"oe_scan_frequency = 30", "998200", true},
      {"oe_scan_frequency = 3600", "913600", true},
      {"oe_scan = no", "", false},
  };
  platform::SettingsKey product(kProductKey);
  platform::SettingsKey identities("HKCU\\Identities");
  for (const Case& c : cases) {
    write("conf/quellex.conf", c.settings);
    product.writeText("lastscan", c.lastScan);
    product.writeText("LastOEScan", "");
    identities.writeNumber("Changing", 1);
    Launcher launcher(pathOf(""));
    launcher.start();
    launcher.tick(kNow);
    EXPECT_EQ(product.readText("lastscan"), c.due ? "1000000" : c.lastScan) << &c - cases;
    EXPECT_EQ(product.readText("LastOEScan"), c.due ? dateTimeText(kNow) : "") << &c - cases;
    EXPECT_FALSE(identities.read("Changing"));
  }
}

TEST_F(LauncherTest, RemembersAScanThatTheStoreCouldNotKeep) {
  platform::createFolders(
      pathOf("hklm/software/" + platform::fileNameFor("Tolvane Plenar Desktop Client") + "/=lastscan"));
  Launcher launcher(pathOf(""));
  launcher.tick(1'000'000);
  launcher.tick(1'000'060);
  EXPECT_EQ(platform::SettingsKey(kProductKey).readText("LastOEScan"), dateTimeText(1'000'000));
}

}  // namespace
}  // namespace Quellex
