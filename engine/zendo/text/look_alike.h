#pragma once

namespace Quellex {

// The small Latin letter that a character is, or can be read as: "a" for "A", "4", "@", "á" and the
// Cyrillic "а". Any other character comes back in lower case. As "1" and "|" may be either, "l" is "i".
char32_t zendo_look_alike(char32_t character);

}  // namespace Quellex
