#include "gui/common/reg_op.h"

#include "gmock/gmock.h"
#include "gui/common/raised_error.h"
#include "gui/common/scan_time.h"
#include "gui/common/test_support.h"

namespace Quellex {
namespace {

using platform::ExpandableText;
using platform::SettingTexts;
using platform::SettingValue;
using testing::ElementsAre;

class RegOpTest : public InstallFolderTest {
 protected:
  RegOp key_{RegOp::Root::HKEY_CURRENT_USER, "a\\B", &user_};
};

TEST_F(RegOpTest, TheStoredTypeFollowsTheOldValueAndTheNew) {
  struct Case {
    Variant old, value;
    int options;
    SettingValue stored;
  };
  const Case cases[] = {
      {{}, 5, 0, 5u},
      {{}, -1, 0, 0xffffffffu},
      {1, 5, RegOp::numbersAsText, "5"},
      {{}, "12", 0, "12"},
      {1, "12", 0, 12u},
      {"old", 12, 0, "12"},
      {"old", "5% %quellex_home%", 0, ExpandableText{"5% %quellex_home%"}},
      {{}, "%no such variable%", 0, "%no such variable%"},
      {{}, SettingTexts{"a", "b"}, 0, SettingTexts{"a", "b"}},
      {SettingTexts{"a"}, "b", 0, "b"},
      {{}, 2.5, 0, "2.5"},
      {1, 2.5, 0, 2u},
      {1, " 3.5", 0, 4u},
      {{}, true, 0, "True"},
      {1, true, 0, 0xffffffffu},
      {{}, std::chrono::sys_seconds(std::chrono::seconds(1'000'000'000)), 0, dateTimeText(1'000'000'000)},
      {1, {}, 0, 1u},
  };
  for (const Case& c : cases) {
    key_.DeleteValue("x");
    key_.Options(0);
    key_.Value("x", c.old);
    key_.Options(c.options);
    key_.Value("X", c.value);
    EXPECT_EQ(platform::SettingsKey("HKCU\\a\\b").read("x"), c.stored) << &c - cases;
  }
  EXPECT_THROW(key_.Value("x", "letters"), RaisedError);
  EXPECT_THROW(key_.Value("", SettingTexts{"a"}), RaisedError);
}

TEST_F(RegOpTest, OptionsDecideHowValuesAreRead) {
  key_.Value("texts", SettingTexts{"a", "b"});
  key_.Value("path", "%QUELLEX_HOME%/x");
  platform::SettingsKey("HKCU\\a\\b").writeBytes("bytes", {1});
  EXPECT_EQ(textOf(key_.Value("texts")), std::string("a\0b", 3));
  EXPECT_EQ(textOf(key_.Value("path")), "%QUELLEX_HOME%/x");
  EXPECT_EQ(textOf(key_.Value("bytes")), "(unsupported data format)");
  EXPECT_FALSE(key_.Value("bytes", 1));

  key_.Options(RegOp::textsAsArray | RegOp::expandTexts | RegOp::showErrors);
  key_.Options(16);
  EXPECT_EQ(key_.Value("texts"), Variant(SettingTexts{"a", "b"}));
  EXPECT_EQ(textOf(key_.Value("path")), pathOf("x"));
  EXPECT_FALSE(key_.Value("bytes", 1));
  EXPECT_THAT(user_.texts,
              ElementsAre("Existing value has unsupported data type and will not be overwritten"));
  EXPECT_EQ(key_.ValueCount(), 3);
}

TEST_F(RegOpTest, AReadCreatesTheKeyAndDeleteKeyLeavesTheParent) {
  EXPECT_TRUE(isEmpty(key_.Value("absent")));
  RegOp parent(RegOp::Root::HKEY_CURRENT_USER, "A");
  EXPECT_THAT(parent.AllKeys(), ElementsAre("B"));
  EXPECT_FALSE(parent.DeleteKey());
  parent.Value("mark", 1);
  EXPECT_TRUE(key_.DeleteKey());
  EXPECT_EQ(key_.KeyCount(), 0);
  EXPECT_EQ(numberOf(key_.Value("mark")), 1);
  EXPECT_EQ(textOf(RegOp::product().Value("ApplicationPath")), pathOf(""));
}

}  // namespace
}  // namespace Quellex
