#include "engine/base/settings_text.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(SettingsText, GivesNamesAndValues) {
  const std::string longValue(5000, 'v');
  const std::pair<std::string, SettingsMap> cases[] = {
      {"", {}},
      {"a=1\r\n\r\n  b = two words \n", {{"a", "1"}, {"b", "two words"}}},
      {"a=1\rb=2", {{"a", "1"}, {"b", "2"}}},
      {"a=b=c\nlast=x", {{"a", "b=c"}, {"last", "x"}}},
      {"# a=1\n   # b=2\n#\nno sign", {}},
      {"a=\"x y\"\nb='x'\nc=\"x'\nd=\"\ne=\"\"\nf=\"\"x\"\"",
       {{"a", "x y"}, {"b", "x"}, {"c", "\"x'"}, {"d", "\""}, {"e", ""}, {"f", "\"x\""}}},
      {"a = 1,\\ \n# comment\n\n  2\nb=3\\", {{"a", "1,2"}, {"b", "3"}}},
      {"a=1\\\nb=2\n", {{"a", "1b=2"}}},
      {"k=1\nK=2\n=n", {{"", "n"}, {"k", "2"}}},
      {"\xEF\xBB\xBFk=1", {{"k", "1"}}},
      {"long=" + longValue + "\nnext=1\n", {{"long", longValue}, {"next", "1"}}},
  };
  for (const auto& [text, settings] : cases) {
    EXPECT_EQ(settingsOf(settingsEntries(text)), settings) << text.substr(0, 60);
  }
}

}  // namespace
}  // namespace Quellex
