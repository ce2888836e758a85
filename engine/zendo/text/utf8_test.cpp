/*
 * Checks the UTF-8 functions on whole, broken and cut-off text, and the category and case tables
 * on single characters. The lower-casing cases run twice, once into a buffer and once without one,
 * so that the measured length must agree with the written one.
 */
#include "engine/zendo/text/utf8.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

// The result is cut to the returned length, so a small room shows what is written when the text
// does not fit.
std::string lower(std::string_view text, size_t room = 100) {
  std::string output(room, '\0');
  output.resize(zendo_utf8_strdown(text, output.data(), room));
  return output;
}

TEST(Utf8, LowerCasesRuns) {
  const std::pair<std::string, std::string> cases[] = {
      {"ÀBC Ünd ЖЫ", "àbc ünd жы"},
      {"ΣΑΣ", "σας"},
      {"Σ 1Σ2", "ς 1ς2"},
      {"İ", "i\xCC\x87"},
      {"ǅ", "ǆ"},
      {"A\xC3", "a\xC3"},
      {"A\x80Z", "a\x80Z"},
      {std::string("A\0B", 3), "a"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(lower(text), expected);
    EXPECT_EQ(zendo_utf8_strdown(text, nullptr, 0), expected.size());
  }
  EXPECT_EQ(lower("abcd", 3), "abc");
  // É needs two bytes and one is left. The b would fit but must not follow, as a character before
  // it is missing.
  EXPECT_EQ(lower("aÉb", 2), "a");
}

TEST(Utf8, LowerCasesHostNamesCharacterByCharacter) {
  // Here İ becomes a plain i and the last Σ an ordinary σ, unlike in the cases above.
  EXPECT_EQ(zendo_utf8_strdown_dup("BÜCHER.İΣ"), "bücher.iσ");
  EXPECT_EQ(zendo_utf8_strdown_dup("A\xC3"), "a\xC3");
}

TEST(Utf8, NeverStepsOverTheEnd) {
  // The explicit length keeps the NUL and what follows it inside the view. C3 announces two bytes,
  // but the NUL ends the character after one, which leaves four.
  const std::string_view text("\xC3\0abc", 5);
  EXPECT_EQ(zendo_utf8_next_char(text).size(), 4u);
  EXPECT_EQ(zendo_utf8_next_char(text.substr(0, 1)).size(), 0u);
  EXPECT_EQ(zendo_utf8_get_char(text), ZENDO_INVALID_CHAR);
  EXPECT_EQ(zendo_utf8_get_char("\xFF"), ZENDO_INVALID_CHAR);
  EXPECT_EQ(zendo_utf8_get_char("€"), U'€');
  EXPECT_EQ(zendo_utf8_unfinished("a€\xE2\x82"), 2u);
  EXPECT_EQ(zendo_utf8_unfinished("a€"), 0u);
}

TEST(Utf8, CountsAndJoinsCharacters) {
  const std::pair<std::string, size_t> lengths[] = {
      {"", 0}, {"a€b", 3}, {"a\xE2\x82", 2}, {std::string("a\0b", 3), 1}};
  for (const auto& [text, length] : lengths) EXPECT_EQ(zendo_utf8_strlen(text), length) << text;
  EXPECT_EQ(zendo_utf8_join("€uro", 2, "жук", 1), "€uж");
  // A null first text makes both parts start at the beginning of the second: ж, then жу.
  EXPECT_EQ(zendo_utf8_join({}, 1, "жук", 2), "жжу");
  EXPECT_EQ(zendo_utf8_join("a", 5, "", 5), "a");
}

TEST(Utf8, WritesCharactersWhereTheyFit) {
  char output[4] = {'?', '?', '?', '?'};
  EXPECT_EQ(zendo_unichar_to_utf8(0x20AC, output, 2), 3u);
  EXPECT_EQ(output[0], '?');
  // One character for each length from one to four bytes.
  for (char32_t character : {U'a', U'é', U'€', U'😀'}) {
    const size_t length = zendo_unichar_to_utf8(character, output, 4);
    EXPECT_EQ(zendo_utf8_get_char({output, length}), character);
  }
}

TEST(Utf8, KnowsTheCharactersOfUnicode5) {
  EXPECT_EQ(zendo_unichar_category(U'ж'), ZENDO_CHAR_LOWER_LETTER);
  EXPECT_EQ(zendo_unichar_category(U'中'), ZENDO_CHAR_OTHER_LETTER);
  EXPECT_EQ(zendo_unichar_category(U'€'), ZENDO_CHAR_CURRENCY);
  EXPECT_EQ(zendo_unichar_category(U'₽'), ZENDO_CHAR_UNASSIGNED);  // of 2014
  EXPECT_EQ(zendo_unichar_category(0x110000), ZENDO_CHAR_UNASSIGNED);
  EXPECT_EQ(zendo_unichar_tolower(0x130), U'i');
}

}  // namespace
}  // namespace Quellex
