#include "engine/zendo/text/look_alike.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/text/byte_stops.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

#include "twins.inc"

// The plain letters of those with an accent, from U+00C0 on; a blank for what is no such letter.
constexpr std::string_view kAccented =
    "aaaaaa ceeeeiiiidnooooo ouuuuypbaaaaaa ceeeeiiiidnooooo ouuuuypyaaaaaaccccccccddddeeeeeeeeeegggg"
    "gggghhhhiiiiiiiiii  jjkkkllllllllllnnnnnnnnnoooooo  rrrrrrssssssssttttttuuuuuuuuuuuuwwyyyzzzzzzf";

// Pairs of a digit or sign and the letter for which spam writes it, as in "v1agra".
constexpr std::u32string_view kSigns = U"0o1i2z3e4a5s6g7t8b9g@a$s|i!i¡i¢c£l¥y©c®r€e";

char32_t find(std::u32string_view pairs, char32_t character) {
  const size_t found = pairs.find(character);
  return found == pairs.npos || found % 2 == 1 ? 0 : pairs[found + 1];
}

// The Latin letter that one of another alphabet looks like, in its case; 0 when there is none.
char twinOf(char32_t character) {
  return character > 0x10FFFF ? '\0' : static_cast<char>(kTwin[kTwinPage[character >> 8]][character & 0xFF]);
}

// Whether a letter that only looks Latin stands beside a Latin one. Few texts have that, so most are spared
// the search for mixed words.
bool hasMixedWord(std::string_view text) {
  static constexpr ByteStops kStarts = ByteStops().add(kTwinLeads);
  for (size_t at = 0; (at += kStarts.lengthBefore(text.substr(at))) < text.size();) {
    const std::string_view rest = text.substr(at);
    const size_t length = zendo_utf8_char_length(rest);
    const bool isBeside =
        (at > 0 && isLetter(text[at - 1])) || (length < rest.size() && isLetter(rest[length]));
    if (isBeside && twinOf(zendo_utf8_get_char(rest))) return true;
    at += length;
  }
  return false;
}

constexpr std::string_view kDotless = "ı";

// Makes each "ı" an "i", since spam writes "mıllıon". Turkish texts keep theirs: they are known by other
// letters of their own, which they have nearly as often.
void addDots(std::string& text) {
  constexpr std::u32string_view kTurkish = U"ğşçöü";
  size_t dotless = 0, others = 0;
  std::string dotted;
  for (std::string_view rest = text; !rest.empty(); rest = zendo_utf8_next_char(rest)) {
    const bool isDotless = rest.starts_with(kDotless);
    dotless += isDotless;
    others += kTurkish.find(zendo_utf8_get_char(rest)) != kTurkish.npos;
    dotted += isDotless ? "i" : rest.substr(0, zendo_utf8_char_length(rest));
  }
  if (dotless > 2 * others) text = std::move(dotted);
}

// The small Latin letter as which a character can be read; 0 when there is none.
char32_t letterOf(char32_t character) {
  if (character >= 0xC0 && character - 0xC0 < kAccented.size()) {
    const char letter = kAccented[character - 0xC0];
    return letter == ' ' ? 0 : static_cast<char32_t>(letter);
  }
  if (const char twin = twinOf(character)) return static_cast<char32_t>(lowerCase(twin));
  if (character >= 0xFF21 && character <= 0xFF3A) return U'a' + (character - 0xFF21);  // of full width
  if (character >= 0xFF41 && character <= 0xFF5A) return U'a' + (character - 0xFF41);
  return character <= U'€' ? find(kSigns, character) : 0;
}

}  // namespace

char32_t zendo_look_alike(char32_t character) {
  char32_t letter = letterOf(character);
  if (letter == 0) letter = zendo_unichar_tolower(character);
  return letter == 'l' ? U'i' : letter;
}

size_t zendo_mixed_word(std::string_view text) {
  bool hasLatin = false, hasTwin = false;
  size_t end = 0;  // behind the last letter
  for (size_t at = 0; at < text.size();) {
    if (at > ZENDO_LONGEST_MIXED_WORD) return 0;
    const char c = text[at];
    if (isLetter(c)) {
      hasLatin = true;
      end = ++at;
    } else if ((c == '-' || c == '\'') && at == end && at > 0) {
      ++at;
    } else if (static_cast<uint8_t>(c) < 0x80) {
      break;
    } else {
      const char32_t character = zendo_utf8_get_char(text.substr(at));
      if (!twinOf(character)) {
        if (zendo_unichar_is_letter(character)) return 0;
        break;
      }
      hasTwin = true;
      end = at += zendo_utf8_char_length(text.substr(at));
    }
  }
  return hasLatin && hasTwin && end <= ZENDO_LONGEST_MIXED_WORD ? end : 0;
}

std::string zendo_unmixed(std::string_view word) {
  std::string latin;
  for (; !word.empty(); word = zendo_utf8_next_char(word)) {
    if (const char twin = twinOf(zendo_utf8_get_char(word)))
      latin += twin;
    else
      latin += word.substr(0, zendo_utf8_char_length(word));
  }
  return latin;
}

std::string zendo_unmix_words(std::string& text) {
  const bool hasDotless = text.find(kDotless) != text.npos;
  if (!hasDotless && !hasMixedWord(text)) return {};
  std::string written = text;
  if (hasDotless) addDots(text);
  const auto isInWord = [](std::string_view rest) {
    return !rest.empty() &&
           (rest[0] == '-' || rest[0] == '\'' || zendo_unichar_is_letter(zendo_utf8_get_char(rest)));
  };
  const auto isForeign = [](char32_t c) { return c >= 0x370 && zendo_unichar_is_letter(c) && !twinOf(c); };
  bool hasMixed = false, hasForeign = false;
  std::string unmixed;
  unmixed.reserve(text.size());
  for (std::string_view rest = text; !rest.empty();) {
    size_t length = zendo_mixed_word(rest);
    if (length > 0) {
      hasMixed = true;
      unmixed += zendo_unmixed(rest.substr(0, length));
    } else {  // what stands up to the next word stays as it is
      bool wasInWord;
      do {
        wasInWord = isInWord(rest.substr(length));
        hasForeign |= isForeign(zendo_utf8_get_char(rest.substr(length)));
        length += zendo_utf8_char_length(rest.substr(length));
      } while (wasInWord && isInWord(rest.substr(length)));
      unmixed += rest.substr(0, length);
    }
    rest.remove_prefix(length);
  }
  // A word of look-alikes alone, such as the Cyrillic "а саѕе", may be a real word of that language. In a
  // text with mixed words and no letter that is surely foreign it is a disguise, too.
  text = hasMixed && !hasForeign ? zendo_unmixed(unmixed) : std::move(unmixed);
  return written;
}

}  // namespace Quellex
