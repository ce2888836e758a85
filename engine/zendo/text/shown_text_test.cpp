/*
 * Checks how a text is cut down to what people see of it. One test runs the same texts through all
 * three levels to show what is dropped; the other shows which letters and blanks become plain ones
 * at the strongest level, and which writing must stay.
 */
#include "engine/zendo/text/shown_text.h"

#include <gtest/gtest.h>

#include <string>

namespace Quellex {
namespace {

// Works on its own copy, since the call rewrites the bytes in place; resize then cuts off the
// leftover tail.
std::string shown(std::string text, zendo_shown how) {
  text.resize(zendo_show_text(text.data(), text.size(), how));
  return text;
}

// A broken lead byte stays, and the invisible character right after it must still be found.
TEST(ShownText, DropsWhatIsNotSeen) {
  const struct {
    std::string text, asUtf8, asBytes;
  } cases[] = {
      {"plain text of some length", "plain text of some length", "plain text of some length"},
      {"via\u00ADg\u200Br\u2060a\uFEFF", "viagra", "via\u00ADg\u200Br\u2060a\uFEFF"},
      {"v\uFE0Fi\u180Bagr\u2069a", "viagra", "v\uFE0Fi\u180Bagr\u2069a"},
      {std::string("\0via\0gra\0", 9), "viagra", "viagra"},
      {"a\xE2\u2060b",
       "a\xE2"
       "b",
       "a\xE2\u2060b"},
      {"Виа – «гра» €\xE2", "Виа – «гра» €\xE2", "Виа – «гра» €\xE2"},
  };
  for (const auto& [text, asUtf8, asBytes] : cases) {
    EXPECT_EQ(shown(text, zendo_shown::CHARACTERS), asUtf8);
    EXPECT_EQ(shown(text, zendo_shown::BYTES), asBytes);
    // These texts hold no letters to replace, so the strongest level gives the same result.
    EXPECT_EQ(shown(text, zendo_shown::LETTERS), asUtf8);
  }
}

TEST(ShownText, ReadsLettersAsPeopleDo) {
  // The first literal is split after "\x0b" because the a would be read as another hex digit.
  const std::pair<std::string, std::string> cases[] = {
      {"v\x01i\x0b"
       "a\x1fg\x7fr\u0085"
       "a\tnow\n",
       "viagra\tnow\n"},
      {"v\u061Ci\U0001D173a\uFFF8g\U000E0001ra", "viagra"},
      {"v\u0336i\u0332agra", "viagra"},
      {"v\u2028i\uFFF9a\uFFFCg\u3164r\u115Fa", "viagra"},
      {"𝐯𝒾𝖆𝚐𝕣𝘢 ｖｉａｇｒａ ⓥⓘⓐⓖⓡⓐ 🅥🅘🅐🅖🅡🅐 🄥🄸🅰🄶🅁🄰 ⒱⒤⒜⒢⒭⒜", "viagra viagra viagra VIAGRA VIAGRA viagra"},
      {"ᴠɪᴀɢʀᴀ ᵛⁱᵃᵍʳᵃ oﬃce ℎ 𝟏２", "viagra viagra office h 12"},
      {"verify\u00A0your\u2009bank\u202Faccount\u3000now\u2800!", "verify your bank account now !"},
      {"i\u0307nvoi\u0307ce", "invoice"},
      // What other languages are written with
      {"café e\u0301 ağ 価格１０ 한글 《①》 Виагра ½ x² don’t ™",
       "café e\u0301 ağ 価格10 한글 《①》 Виагра ½ x² don’t ™"},
  };
  for (const auto& [text, plain] : cases) EXPECT_EQ(shown(text, zendo_shown::LETTERS), plain);
}

}  // namespace
}  // namespace Quellex
