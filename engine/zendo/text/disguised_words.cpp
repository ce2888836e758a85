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

// The word that a text begins with, and how far it is disguised, from 0 to 1.
struct Word {
  size_t length = 0;
  double disguise = 0;
};

Word readWord(std::string_view text) {
  constexpr int kFewestLetters = 3;  // there are formulas such as "jωt"
  constexpr double kStandsOut = 0.25;
  Word word;
  int letters = 0, piece = 0;  // Latin ones, in the word and behind its last cut
  bool isCut = false, isTagged = false, isDisguised = false, hasTag = false, hasLoneLetter = false;
  while (word.length < text.size()) {
    const std::string_view rest = text.substr(word.length);
    const uint8_t kind = kindOf(rest);
    if (kind == kEndsWord) break;
    word.length += zendo_utf8_char_length(rest);
    if (kind == kCutsWord) (rest[0] == ZENDO_TAG_IN_WORD ? isTagged : isCut) = true;
    if (kind != kLatin && kind != kDressed) continue;
    isDisguised |= kind == kDressed || (isCut && letters > 0);
    if (isTagged && letters > 0) {
      hasTag = true;
      hasLoneLetter |= std::exchange(piece, 0) == 1;
    }
    isCut = isTagged = false;
    ++letters;
    ++piece;
  }
  hasLoneLetter |= piece == 1;
  if (letters >= kFewestLetters && (isDisguised || hasTag))
    word.disguise = isDisguised || !hasLoneLetter ? 1 : kStandsOut;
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
