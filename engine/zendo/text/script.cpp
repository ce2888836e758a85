/*
 * Maps a character to the feature type of its script or kind of symbol. The general category
 * decides first: letters and digits are looked up in a sorted table of code ranges, marks and
 * format characters share one code, and currency and math signs get theirs whatever range they
 * stand in. Of the other symbols, those in two ranges keep the code of their range. What is left,
 * such as punctuation, is no part of a word.
 */
#include "engine/zendo/text/script.h"

#include <algorithm>
#include <iterator>

#include "engine/zendo/text/feature_types.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

// Both ends belong to the range.
struct Block {
  char32_t first;
  char32_t last;
  int code;
};

// Letters of a script, sorted. What stands between the blocks is in no word.
constexpr Block kBlocks[] = {
    {0x0080, 0x00FF, ZENDO_Latin},
    {0x0100, 0x024F, ZENDO_LatinE},
    {0x0250, 0x02AF, ZENDO_Phonetic},
    {0x02B0, 0x02FF, ZENDO_Phonetic},
    {0x0370, 0x03E1, ZENDO_Greek},
    {0x03E2, 0x03EF, ZENDO_Coptic},
    {0x03F0, 0x03FF, ZENDO_Greek},
    {0x0400, 0x052F, ZENDO_Cyrillic},
    {0x0530, 0x058F, ZENDO_Armenian},
    {0x0590, 0x05FF, ZENDO_Hebrew},
    {0x0600, 0x06FF, ZENDO_Arabic},
    {0x0700, 0x074F, ZENDO_Syriac},
    {0x0750, 0x077F, ZENDO_Arabic},
    {0x0780, 0x07BF, ZENDO_Thaana},
    {0x07C0, 0x07FF, ZENDO_NKo},
    {0x0900, 0x097F, ZENDO_Devanagari},
    {0x0980, 0x09FF, ZENDO_Bengali},
    {0x0A00, 0x0A7F, ZENDO_Gurmukhi},
    {0x0A80, 0x0AFF, ZENDO_Gujarati},
    {0x0B00, 0x0B7F, ZENDO_Oriya},
    {0x0B80, 0x0BFF, ZENDO_Tamil},
    {0x0C00, 0x0C7F, ZENDO_Telugu},
    {0x0C80, 0x0CFF, ZENDO_Kannada},
    {0x0D00, 0x0D7F, ZENDO_Malayalam},
    {0x0D80, 0x0DFF, ZENDO_Sinhala},
    {0x0E00, 0x0E7F, ZENDO_Thai},
    {0x0E80, 0x0EFF, ZENDO_Lao},
    {0x0F00, 0x0FFF, ZENDO_Tibetan},
    {0x1000, 0x109F, ZENDO_Myanmar},
    {0x10A0, 0x10FF, ZENDO_Georgian},
    {0x1100, 0x11FF, ZENDO_Hangul},
    {0x1200, 0x139F, ZENDO_Ethiopic},
    {0x13A0, 0x13FF, ZENDO_Cherokee},
    {0x1400, 0x167F, ZENDO_CanadAboriglSyl},
    {0x1680, 0x16FF, ZENDO_Ancient},  // Ogham, Runic
    {0x1700, 0x171F, ZENDO_Tagalog},
    {0x1720, 0x173F, ZENDO_Hanunoo},
    {0x1740, 0x175F, ZENDO_Buhid},
    {0x1760, 0x177F, ZENDO_Tagbanwa},
    {0x1780, 0x17FF, ZENDO_Khmer},
    {0x1800, 0x18AF, ZENDO_Mongolian},
    {0x1900, 0x194F, ZENDO_Limbu},
    {0x1950, 0x197F, ZENDO_TaiLe},
    {0x1980, 0x19DF, ZENDO_NewTaiLue},
    {0x19E0, 0x19FF, ZENDO_Khmer},
    {0x1A00, 0x1A1F, ZENDO_Buginese},
    {0x1D00, 0x1DBF, ZENDO_Phonetic},
    {0x1E00, 0x1EFF, ZENDO_LatinE},
    {0x1F00, 0x1FFF, ZENDO_Greek},
    {0x2070, 0x209F, ZENDO_SupSubscript},
    {0x2100, 0x214F, ZENDO_LetterlikeSym},
    {0x2150, 0x218F, ZENDO_NumbForm},
    {0x2460, 0x24FF, ZENDO_EncldAlphanum},
    {0x2C00, 0x2C5F, ZENDO_Glagolitic},
    {0x2C60, 0x2C7F, ZENDO_LatinE},
    {0x2C80, 0x2CFF, ZENDO_Coptic},
    {0x2D00, 0x2D2F, ZENDO_Georgian},
    {0x2D30, 0x2D7F, ZENDO_Tifinagh},
    {0x2D80, 0x2DDF, ZENDO_Ethiopic},
    {0x2E80, 0x2FDF, ZENDO_RadicalsStroke},
    {0x3005, 0x3007, ZENDO_HanIdeograph},
    {0x3040, 0x309F, ZENDO_Hiragana},
    {0x30A0, 0x30FF, ZENDO_Katakana},
    {0x3100, 0x312F, ZENDO_Bopomofo},
    {0x3130, 0x318F, ZENDO_Hangul},
    {0x31A0, 0x31BF, ZENDO_Bopomofo},
    {0x31C0, 0x31EF, ZENDO_RadicalsStroke},
    {0x31F0, 0x31FF, ZENDO_Katakana},
    {0x3400, 0x4DBF, ZENDO_HanIdeograph},
    {0x4E00, 0x9FFF, ZENDO_HanIdeograph},
    {0xA000, 0xA4CF, ZENDO_Yi},
    {0xA720, 0xA7FF, ZENDO_LatinE},
    {0xA800, 0xA82F, ZENDO_SylotiNagri},
    {0xA840, 0xA87F, ZENDO_Phags_pa},
    {0xAC00, 0xD7AF, ZENDO_Hangul},
    {0xF900, 0xFAFF, ZENDO_HanIdeograph},
    {0xFB00, 0xFB06, ZENDO_LatinE},
    {0xFB13, 0xFB17, ZENDO_Armenian},
    {0xFB1D, 0xFB4F, ZENDO_Hebrew},
    {0xFB50, 0xFDFF, ZENDO_Arabic},
    {0xFE70, 0xFEFE, ZENDO_Arabic},
    {0xFF21, 0xFF5A, ZENDO_LatinE},  // full width
    {0xFF66, 0xFF9F, ZENDO_Katakana},
    {0xFFA0, 0xFFDC, ZENDO_Hangul},
    {0x10000, 0x103FF, ZENDO_Ancient},
    {0x10400, 0x1044F, ZENDO_Deseret},
    {0x10450, 0x1047F, ZENDO_Shavian},
    {0x10480, 0x104AF, ZENDO_Osmanya},
    {0x10800, 0x1093F, ZENDO_Ancient},
    {0x10A00, 0x10A5F, ZENDO_Kharoshthi},
    {0x12000, 0x1247F, ZENDO_Ancient},
    {0x20000, 0x2FA1F, ZENDO_HanIdeograph},
};

// The binary search finds the first range that ends at or after the character, which needs the
// table sorted and free of overlaps. That range may still begin later: for U+0360 it is 0x0370 to
// 0x03E1, so the test of its start gives 0, the same value as ZENDO_SCRIPT_NONE.
int blockOf(char32_t character) {
  const Block* block = std::lower_bound(std::begin(kBlocks), std::end(kBlocks), character,
                                        [](const Block& b, char32_t c) { return b.last < c; });
  return block != std::end(kBlocks) && character >= block->first ? block->code : 0;
}

}  // namespace

int zendo_script(char32_t character) {
  switch (zendo_unichar_category(character)) {
    case ZENDO_CHAR_LOWER_LETTER:
    case ZENDO_CHAR_UPPER_LETTER:
    case ZENDO_CHAR_OTHER_LETTER:
    case ZENDO_CHAR_TITLE_LETTER:
    case ZENDO_CHAR_MODIFIER_LETTER:
    case ZENDO_CHAR_DECIMAL_NUMBER:
    case ZENDO_CHAR_LETTER_NUMBER:
      // A letter or digit outside the ranges gets 0. So does an ASCII one, as the first range
      // starts at 0x0080.
      return blockOf(character);
    case ZENDO_CHAR_OTHER_NUMBER:
      // Superscript 2, 3 and 1 stand in the Latin range, so the table would take them for Latin
      // letters.
      if (character == 0xB2 || character == 0xB3 || character == 0xB9) return ZENDO_SupSubscript;
      // Below 0x100 this leaves fractions such as ½, which also stand in the Latin range. From
      // there on the table tells: ① at U+2460 gives ZENDO_EncldAlphanum.
      return character < 0x100 ? ZENDO_NumbForm : blockOf(character);
    case ZENDO_CHAR_SPACING_MARK:
    case ZENDO_CHAR_ENCLOSING_MARK:
    case ZENDO_CHAR_NONSPACING_MARK:
    case ZENDO_CHAR_FORMAT:  // soft hyphens and zero-width joiners, put into words to hide them
      // Decided without the table: a soft hyphen, U+00AD, stands in the Latin range and Hebrew
      // accents in the Hebrew one, yet they are no letters.
      return ZENDO_SCRIPT_MARK;
    case ZENDO_CHAR_CURRENCY:
      // The table would make the baht sign, U+0E3F, a Thai letter.
      return ZENDO_Currency;
    case ZENDO_CHAR_MATH:
      // Likewise × at U+00D7, which stands among the Latin letters.
      return ZENDO_Math;
    case ZENDO_CHAR_OTHER_SYMBOL: {
      int block = blockOf(character);
      // ™ at U+2122 keeps ZENDO_LetterlikeSym, but © at U+00A9 lies in the Latin range, whose code
      // would make it a letter.
      return block == ZENDO_LetterlikeSym || block == ZENDO_EncldAlphanum ? block : ZENDO_SCRIPT_NONE;
    }
    default:
      return ZENDO_SCRIPT_NONE;
  }
}

}  // namespace Quellex
