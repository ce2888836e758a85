#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace Quellex {

// The small Latin letter that a character is, or can be read as: "a" for "A", "4", "@", "á" and the
// Cyrillic "а". Any other character comes back in lower case. As "1" and "|" may be either, "l" is "i".
char32_t zendo_look_alike(char32_t character);

// The length of the word that a text begins with, where it mixes Latin letters with others that
// look like Latin ones: people read it as a Latin word. 0 for any other, and for one above
// ZENDO_LONGEST_MIXED_WORD bytes.
size_t zendo_mixed_word(std::string_view text);
constexpr size_t ZENDO_LONGEST_MIXED_WORD = 64;
// The Latin word that people read there.
std::string zendo_unmixed(std::string_view word);
// Makes all such words of a text Latin ones. Returns the text as it was, or nothing where there are surely
// none.
std::string zendo_unmix_words(std::string& text);

}  // namespace Quellex
