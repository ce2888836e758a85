#include "engine/zendo/text/look_alike.h"

#include <string_view>

#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

// From U+00C0 on; a blank for what is no letter with an accent.
constexpr std::string_view kAccented =
    "aaaaaa ceeeeiiiidnooooo ouuuuypbaaaaaa ceeeeiiiidnooooo ouuuuypyaaaaaaccccccccddddeeeeeeeeeegggg"
    "gggghhhhiiiiiiiiii  jjkkkllllllllllnnnnnnnnnoooooo  rrrrrrssssssssttttttuuuuuuuuuuuuwwyyyzzzzzzf";

// A character, then its letter.
constexpr std::u32string_view kSigns = U"0o1i2z3e4a5s6g7t8b9g@a$s|i!i¡i¢c£l¥y©c®r€e";
constexpr std::u32string_view kTwins =
    U"аaвbеeёeѕsіiїiјjкkмmнhоoпnрpсcтtуyхxьbгrԁd"  // Cyrillic
    U"αaάaβbγyεeέeζzηnιiίiκkμuνvοoόoρpτtυuχxωw"    // Greek
    U"ΗhΜmΝnΥy";                                   // its capitals that differ

char32_t find(std::u32string_view pairs, char32_t character) {
  const size_t found = pairs.find(character);
  return found == pairs.npos || found % 2 == 1 ? 0 : pairs[found + 1];
}

// 0 when there is none.
char32_t letterOf(char32_t character) {
  if (character >= 0xC0 && character - 0xC0 < kAccented.size()) {
    const char letter = kAccented[character - 0xC0];
    return letter == ' ' ? 0 : static_cast<char32_t>(letter);
  }
  if (character >= 0x370 && character < 0x530) {
    const char32_t capital = find(kTwins, character);
    return capital ? capital : find(kTwins, zendo_unichar_tolower(character));
  }
  if (character >= 0xFF21 && character <= 0xFF3A) return U'a' + (character - 0xFF21);  // of full width
  if (character >= 0xFF41 && character <= 0xFF5A) return U'a' + (character - 0xFF41);
  if (character >= 0x1D400 && character <= 0x1D6A3)
    return U'a' + (character - 0x1D400) % 26;  // bold, italic ...
  return character <= U'€' ? find(kSigns, character) : 0;
}

}  // namespace

char32_t zendo_look_alike(char32_t character) {
  char32_t letter = letterOf(character);
  if (letter == 0) letter = zendo_unichar_tolower(character);
  return letter == 'l' ? U'i' : letter;
}

}  // namespace Quellex
