#include "engine/zendo/text/disguised_words.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/text/byte_stops.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

#include "disguise.inc"

// The values of the table. Others, such as marks on a letter, do nothing.
constexpr uint8_t kEndsWord = 0, kLatin = 1, kCutsWord = 2, kDressed = 3;

uint8_t kindOf(std::string_view text) {
  const char32_t character = zendo_utf8_get_char(text);
  return character > 0x10FFFF ? kEndsWord : kDisguise[kDisguisePage[character >> 8]][character & 0xFF];
}

bool isCapital(std::string_view letter) { return lowerCase(letter[0]) != letter[0]; }

// The word that a text begins with, and how far it is disguised, from 0 to 1.
struct Word {
  size_t length = 0;
  double disguise = 0;
};

// An element in the middle of a word, as in "mon<i>ok</i>ey", disguises it. A single tag may do so, but also
// sets off an ending, or stands between two words of a menu.
Word readWord(std::string_view text) {
  constexpr int kFewestLetters = 3;  // there are formulas such as "jωt"
  constexpr double kLetterStandsOut = 0.25, kPartStandsOut = 0.5;
  Word word;
  std::string_view last;      // letter or digit
  int letters = 0;            // that differ from the last: some write "i" in Cyrillic words
  int tags = 0;               // in front of the next letter
  int pieces = 0, piece = 0;  // that end at a tag, and the letters behind the last of these
  bool isCut = false, isDisguised = false, standsOut = false, hasLoneLetter = false;
  while (word.length < text.size()) {
    const std::string_view rest = text.substr(word.length);
    const uint8_t kind = kindOf(rest);
    if (kind == kEndsWord) break;
    const std::string_view letter = rest.substr(0, zendo_utf8_char_length(rest));
    word.length += letter.size();
    if (letter[0] == ZENDO_TAG_IN_WORD)
      ++tags;
    else
      isCut |= kind == kCutsWord;
    if (kind != kLatin && kind != kDressed) continue;

    const bool isNumber = isDigit(letter[0]);  // such as a footnote
    if (!last.empty() && !isNumber) {
      const bool isInitial = pieces == 0 && piece == 1;
      const bool isNextWord = isCapital(letter) && !isCapital(last);
      const bool isTagged = tags > 0 && !isInitial && !isNextWord;
      isDisguised |= isCut || (isTagged && (tags > 1 || (pieces > 0 && piece > 1)));
      standsOut |= isTagged;
    }
    standsOut |= kind == kDressed;
    if (tags > 0) {
      hasLoneLetter |= piece == 1;
      ++pieces;
      piece = 0;
    }
    isCut = false;
    tags = 0;
    letters += !isNumber && letter != last;
    piece += !isNumber;
    last = letter;
  }
  hasLoneLetter |= piece == 1;
  if (letters < kFewestLetters) return word;
  if (isDisguised)
    word.disguise = 1;
  else if (standsOut)
    word.disguise = hasLoneLetter ? kLetterStandsOut : kPartStandsOut;
  return word;
}

double wordsIn(std::string_view text) {
  const auto isInWord = [](char c) {
    return isLetter(c) || static_cast<uint8_t>(c) >= 0x80 || c == ZENDO_TAG_IN_WORD;
  };
  double words = 0;
  for (size_t i = 0; i < text.size(); ++i) words += isInWord(text[i]) && (i == 0 || !isInWord(text[i - 1]));
  return words;
}

}  // namespace

double zendo_disguised_words(std::string_view text) {
  static constexpr ByteStops kStops = ByteStops().add(kDisguiseLeads);
  constexpr double kFewest = 5;
  // More than a tenth by so many, in one place, are enough: a long text behind them may be hidden.
  constexpr double kMany = 12, kTenWords = 60;
  double disguised = 0, excess = 0;
  size_t end = 0;  // of the last one
  for (size_t at = 0; (at += kStops.lengthBefore(text.substr(at))) < text.size();) {
    size_t start = at;
    while (start > end && isLetter(text[start - 1])) --start;
    if (start == at && kindOf(text.substr(at)) != kDressed) {
      while (at < text.size() && static_cast<uint8_t>(text[at]) >= 0x80) ++at;
      at += at == start;
      continue;
    }
    const Word word = readWord(text.substr(start));
    at = std::max(at + 1, start + word.length);
    if (word.disguise == 0) continue;
    disguised += word.disguise;
    excess = std::max(0.0, excess - static_cast<double>(start - end) / kTenWords) + word.disguise;
    if (excess > kMany) return 100;
    end = at;
  }
  return disguised < kFewest ? 0 : 100 * disguised / wordsIn(text);
}

}  // namespace Quellex
