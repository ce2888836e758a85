/*
 * Checks the wording of the threshold bands and the stepping of the arrows. The first test takes
 * thresholds from both sides of each border between bands. The second gets its pages from the
 * setting table by the name of the box, so it covers the rounding flags set there as well as the
 * arithmetic.
 */
#include "gui/admin/model/strength.h"

#include "gmock/gmock.h"
#include "gui/admin/model/setting_table.h"

namespace Quellex::admin {
namespace {

TEST(Strength, NamesEachBand) {
  // The first entry is spelled out as a tuple because the type of the whole list is deduced from
  // it; the braced entries then convert to that type.
  for (const auto& [threshold, button, words] : {std::tuple(1, "Exclusive", "Exclusively"),
                                                 {2, "Aggressive", "Very"},
                                                 {65, "Aggressive", "Very"},
                                                 {66, "Aggressive", "to Aggressive"},
                                                 {79, "Aggressive", "to Aggressive"},
                                                 {80, "Moderate", "Moderate"},
                                                 {89, "Moderate", "Moderate"},
                                                 {90, "Lenient", "Lenient"},
                                                 {100, "Lenient", "Lenient"}}) {
    const Strength strength = strengthOf(threshold).value();
    EXPECT_EQ(kStrengthPresets[strength.preset].caption, button) << threshold;
    EXPECT_THAT(std::string(strength.description), testing::HasSubstr(words)) << threshold;
  }
  EXPECT_FALSE(strengthOf(0) || strengthOf(101));
}

TEST(Strength, TheArrowsOfEachPageStepInTheirOwnWay) {
  struct Case {
    std::string_view box, text, down, up;
  };
  // "none" stands for an empty result. Going down from 1.4 gives 1 where the page rounds first,
  // since 1 is already the lowest, and 0 where it compares 1.4 itself.
  const Case cases[] = {
      {"txtSubjModThreshold", "1", "1", "2"},          {"txtSubjModThreshold", "100", "99", "100"},
      {"txtSubjModThreshold", "1.4", "0", "2"},        {"txtMsgModThreshold", "1.4", "1", "2"},
      {"txtOESpamThreshold", "1.4", "0", "2"},         {"txtSubjModThreshold", "40000", "none", "100"},
      {"txtMsgModThreshold", "40000", "none", "none"}, {"txtMsgModThreshold", " 12.5 ", "11", "13"},
      {"txtSubjModThreshold", "inf", "none", "none"},
  };
  for (const Case& c : cases) {
    // The box must belong to a setting that has a strength page, as the pointer is used unchecked.
    const StrengthPage& page = *settingOf(c.box).strengthPage;
    EXPECT_EQ(stepThreshold(page, Arrow::down, c.text).value_or("none"), c.down) << c.box << c.text;
    EXPECT_EQ(stepThreshold(page, Arrow::up, c.text).value_or("none"), c.up) << c.box << c.text;
  }
}

}  // namespace
}  // namespace Quellex::admin
