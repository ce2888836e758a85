#include "platform/settings_store.h"

#include "platform/test_support.h"

namespace Quellex::platform {
namespace {

constexpr const char* kProduct = "HKLM\\Software\\Tolvane Plenar Desktop Client";

class SettingsStoreTest : public UserFolderTest {};

TEST_F(SettingsStoreTest, KeepsValuesWithTheirType) {
  SettingsKey key(kProduct);
  const std::string text("/opt/quellex/\n\0end", 18);
  ASSERT_TRUE(key.writeText("ApplicationPath", text));
  ASSERT_TRUE(key.writeNumber("qxserve_port", 4294967295u));
  ASSERT_TRUE(key.writeBytes("", {0, 255, 10}));

  const SettingsKey sameKey("hklm\\SOFTWARE\\tolvane plenar desktop client");
  EXPECT_EQ(sameKey.readText("applicationpath"), text);
  EXPECT_EQ(sameKey.readNumber("QXSERVE_PORT"), 4294967295u);
  EXPECT_EQ(sameKey.read(""), SettingValue(SettingBytes{0, 255, 10}));
  EXPECT_EQ(sameKey.readNumber("ApplicationPath"), std::nullopt);
  EXPECT_EQ(sameKey.names(), (std::vector<std::string>{"", "ApplicationPath", "qxserve_port"}));
  EXPECT_EQ(SettingsKey("HKCU\\Software\\Tolvane Plenar Desktop Client").read("qxserve_port"), std::nullopt);

  EXPECT_TRUE(key.remove("QxServe_Port"));
  EXPECT_FALSE(key.remove("QxServe_Port"));
  EXPECT_EQ(key.names().size(), 2u);
}

TEST_F(SettingsStoreTest, NamesCannotLeaveTheirKey) {
  ASSERT_TRUE(SettingsKey("HKLM\\a").writeText("../../x", "1"));
  EXPECT_EQ(SettingsKey("HKLM\\a").names(), std::vector<std::string>{"../../x"});
  SettingsKey dots("HKLM\\..\\..\\b");
  ASSERT_TRUE(dots.writeText("x", "1"));
  EXPECT_TRUE(std::filesystem::exists(home_ + "/hklm/%2e./%2e./b"));
  EXPECT_FALSE(SettingsKey("HKLM\\a").writeText("two\nlines", "1"));
}

TEST_F(SettingsStoreTest, KeysBelowKeysKeepTheirCaseAndGoWithThem) {
  SettingsKey top("HKCU\\Identities");
  EXPECT_FALSE(top.exists());
  ASSERT_TRUE(SettingsKey("HKCU\\Identities\\{B/1}\\Mail").writeTexts("x", {"a", "", "b"}));
  ASSERT_TRUE(SettingsKey("HKCU\\Identities\\{A}").create());
  ASSERT_TRUE(top.writeExpandableText("Root", "%HOME%"));
  EXPECT_EQ(top.subkeys(), (SettingTexts{"{A}", "{B/1}"}));
  EXPECT_EQ(top.names(), SettingTexts{"Root"});
  EXPECT_EQ(top.read("root"), SettingValue(ExpandableText{"%HOME%"}));
  EXPECT_EQ(SettingsKey("hkcu\\identities\\{b/1}\\mail").read("x"), SettingValue(SettingTexts{"a", "", "b"}));

  EXPECT_TRUE(SettingsKey("HKCU\\Identities\\{b/1}").removeKey());
  EXPECT_FALSE(SettingsKey("HKCU\\Identities\\{b/1}").removeKey());
  EXPECT_EQ(top.subkeys(), SettingTexts{"{A}"});
}

TEST_F(SettingsStoreTest, RefusesWhatIsNoKey) {
  for (const char* path : {"", "HKLM", "HKLM\\", "HKLM\\\\a", "HKLM\\a\\", "Software\\a", "HKLM/a"}) {
    SettingsKey key(path);
    EXPECT_FALSE(key.valid()) << path;
    EXPECT_FALSE(key.writeText("x", "1")) << path;
    EXPECT_EQ(key.read("x"), std::nullopt) << path;
    EXPECT_FALSE(key.remove("x")) << path;
  }
  EXPECT_TRUE(std::filesystem::is_empty(home_));
}

TEST_F(SettingsStoreTest, AdditionsOfManyProcessesAllCount) {
  constexpr uint32_t kEach = 500;
  const auto count = [] {
    SettingsKey key(kProduct);
    for (uint32_t i = 0; i < kEach; ++i) {
      if (!key.addToNumber("netcheck_requests", 1)) return 1;
    }
    return 0;
  };
  OtherProcess first(count);
  OtherProcess second(count);
  OtherProcess third(count);
  EXPECT_EQ(first.exitCode() + second.exitCode() + third.exitCode(), 0);
  EXPECT_EQ(SettingsKey(kProduct).readNumber("netcheck_requests"), 3 * kEach);
  EXPECT_EQ(SettingsKey(kProduct).addToNumber("netcheck_requests", 0u - 3 * kEach), 0u) << "wraps at 32 bits";
}

// Writers are killed at any moment; readers must never miss the value or see a part of one.
TEST_F(SettingsStoreTest, KilledWriterLeavesAWholeValueAndNoLock) {
  SettingsKey key(kProduct);
  const auto isWhole = [](const std::optional<std::string>& text) {
    return text && text->size() == 5000 && text->find_first_not_of(text->front()) == std::string::npos;
  };
  ASSERT_TRUE(key.writeText("value", std::string(5000, 'a')));
  for (int round = 0; round < 30; ++round) {
    OtherProcess writer([&key] {
      for (char letter = 'a';; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1)) {
        key.writeText("value", std::string(5000, letter));
      }
      return 0;
    });
    for (int i = 0; i < 100 + round; ++i) ASSERT_TRUE(isWhole(key.readText("value")));
  }
  EXPECT_TRUE(key.writeText("value", "free again"));
  EXPECT_EQ(key.readText("value"), "free again");
}

}  // namespace
}  // namespace Quellex::platform
