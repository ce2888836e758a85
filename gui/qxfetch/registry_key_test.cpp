#include "gui/qxfetch/registry_key.h"

#include "platform/test_support.h"

namespace Quellex {
namespace {

using RegistryKeyTest = platform::UserFolderTest;

TEST_F(RegistryKeyTest, AFailedOpenLeavesTheKeyThatWasOpen) {
  RegistryKey key;
  EXPECT_FALSE(key.WriteDword("n", 1));
  ASSERT_TRUE(key.Create("HKEY_LOCAL_MACHINE\\a") && key.WriteDword("n", 7));
  const std::pair<std::string, int> cases[] = {
      {"hkey_local_machine\\a", 87},
      {"HKEY_LOCAL_MACHINE", 87},
      {"HKEY_LOCAL_MACHINE\\" + std::string(240, 'a'), 87},
      {"HKEY_LOCAL_MACHINE\\b", 2},
  };
  for (const auto& [path, error] : cases) {
    EXPECT_FALSE(key.openKeyAbs(path)) << path;
    EXPECT_EQ(key.lastError(), error) << path;
    EXPECT_EQ(key.ReadDword("N"), 7) << path;
  }
}

TEST_F(RegistryKeyTest, ReadsListsAndDeletes) {
  RegistryKey key;
  ASSERT_TRUE(key.Create("HKEY_CURRENT_USER\\a\\b\\c") && key.openKeyAbs("HKEY_CURRENT_USER\\a"));
  key.WriteString("", "unnamed");
  key.WriteString("text", "four");
  EXPECT_EQ(key.getStringValue("text", 3), std::nullopt);
  EXPECT_EQ(key.lastError(), 234);
  EXPECT_TRUE(key.DeleteValue(""));
  EXPECT_EQ(key.EnumValue(true)->name, "text");
  EXPECT_EQ(key.EnumValue(true)->value, platform::SettingValue("four"));
  EXPECT_FALSE(key.EnumValue(false));
  EXPECT_EQ(key.lastError(), RegistryKey::kNoMoreValues);
  EXPECT_FALSE(key.DeleteKey("b"));
  EXPECT_TRUE(key.DeleteKey("b\\c") && key.DeleteKey("b"));
  EXPECT_EQ(key.QueryInfo()->subkeys, 0);
}

}  // namespace
}  // namespace Quellex
