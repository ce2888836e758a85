#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/base/limit.h"

namespace Quellex {

// The small Latin letter that a character is, or can be read as: "a" for "A", "4", "@", "á" and the
// Cyrillic "а". Any other character comes back in lower case. An "l" comes back as "i", for "1" and "|" may
// stand for either.
char32_t zendo_look_alike(char32_t character);

// The length of the word that a text begins with, where it mixes Latin letters with others that
// look like Latin ones: people read it as a Latin word. 0 for any other, and for one above
// ZENDO_LONGEST_MIXED_WORD bytes.
size_t zendo_mixed_word(std::string_view text);
constexpr size_t ZENDO_LONGEST_MIXED_WORD = usualOrSmall(64, 9);
// The Latin word that people read in a mixed one.
std::string zendo_unmixed(std::string_view word);
// Replaces all mixed words of a text by the Latin ones that people read. Returns the text as it was written,
// or an empty one where it surely has no such words.
std::string zendo_unmix_words(std::string& text);

}  // namespace Quellex
