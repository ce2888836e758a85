#include "engine/zendo/text/disguised_words.h"

#include <algorithm>
#include <cstdint>

#include "engine/base/text.h"
#include "engine/zendo/text/byte_stops.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

#include "disguise.inc"

// What a character does in a Latin word, by the table. Any other value, such as that of an accent, does
// nothing there.
constexpr uint8_t kEndsWord = 0, kLatin = 1, kCutsWord = 2, kDressed = 3;

uint8_t kindOf(std::string_view text) {
  const char32_t character = zendo_utf8_get_char(text);
  return character > 0x10FFFF ? kEndsWord : kDisguise[kDisguisePage[character >> 8]][character & 0xFF];
}

bool isCapital(std::string_view letter) { return lowerCase(letter[0]) != letter[0]; }

// The pieces into which tags cut a word. An element in the middle, as in "mon<i>ok</i>ey", is surely a
// disguise. A single cut is less sure: honest pages set off an ending or a letter so, as in "st<b>A</b>r",
// and in "<a>New in</a><a>For men</a>" it stands between two words of a menu.
class Pieces {
 public:
  struct Piece {
    int letters = 0;
    bool beginsWord = false;  // a word of its own, such as "For" in that menu, or a number
  };

  void add(const Piece& piece) {
    const bool isBehindInitial = count_ == 1 && last_.letters == 1;
    if (count_ > 0 && !isBehindInitial && !piece.beginsWord) {
      standsOut_ = true;
      holdsElement_ |= count_ > 1 && last_.letters > 1;
    }
    hasLoneLetter_ |= piece.letters == 1;
    last_ = piece;
    ++count_;
  }

  double disguise() const { return holdsElement_ ? 1 : !standsOut_ ? 0 : hasLoneLetter_ ? 0.25 : 0.5; }

 private:
  int count_ = 0;
  Piece last_;
  bool standsOut_ = false, holdsElement_ = false, hasLoneLetter_ = false;
};

// The word that a text begins with, and how far it is disguised, from 0 to 1.
struct Word {
  size_t length = 0;
  double disguise = 0;
};

Word readWord(std::string_view text) {
  constexpr int kFewestLetters = 3;   // fewer may be a formula, such as "jωt"
  constexpr double kDressedUp = 0.5;  // mathematical or boxed letters, which honest headings have, too
  Word word;
  Pieces pieces;
  Pieces::Piece piece;
  std::string_view last;  // the Latin letter or digit before this one
  // Counts a Latin letter that repeats only once: some people write all "i" of their Cyrillic words with it.
  int letters = 0;
  bool isBehindTag = false, isCut = false, isDisguised = false, isDressed = false;
  while (word.length < text.size()) {
    const std::string_view rest = text.substr(word.length);
    const uint8_t kind = kindOf(rest);
    if (kind == kEndsWord) break;
    const std::string_view letter = rest.substr(0, zendo_utf8_char_length(rest));
    word.length += letter.size();
    const bool isTag = letter[0] == ZENDO_TAG_IN_WORD;
    isBehindTag |= isTag;
    isCut |= kind == kCutsWord && !isTag;
    if (kind != kLatin && kind != kDressed) continue;

    const bool isNumber = isDigit(letter[0]);  // such as that of a footnote, which disguises no word
    if (isBehindTag && !last.empty()) {
      pieces.add(piece);
      piece = {.beginsWord = isNumber || (isCapital(letter) && !isCapital(last))};
    }
    isDisguised |= isCut && !last.empty() && !isNumber;
    isDressed |= kind == kDressed;
    letters += !isNumber && letter != last;
    piece.letters += !isNumber;
    last = letter;
    isBehindTag = isCut = false;
  }
  pieces.add(piece);
  if (letters >= kFewestLetters)
    word.disguise = isDisguised ? 1 : std::max(pieces.disguise(), isDressed ? kDressedUp : 0);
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
  // A passage with 12 disguised words more than a tenth of its words makes the whole text count as disguised:
  // spam may hide a long plain text behind it, which would lower the share. Ten words are about 60 bytes.
  constexpr double kMany = 12, kTenWords = 60;
  double disguised = 0, excess = 0;
  size_t end = 0;  // of the last disguised word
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
