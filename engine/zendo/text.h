// Small text routines of the kit.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Quellex {

// Lower-cases the text of a word-like token into the buffer, cut to its length;
// length 0 for any other token.
int zendo_token_to_lower(int code, std::string_view value, char* buffer, size_t& length);

// How a word list classes a word: the class, then three bytes that depend on it.
using zendo_trust_class = std::array<uint8_t, 4>;
// "SPAM,0A,00,FF"; false when the text is none.
bool zendo_parse_trust_class(std::string_view text, zendo_trust_class& record);
std::string zendo_format_trust_class(const zendo_trust_class& record);

// Reads an unsigned number in base 2 to 36, or 0: "0x" and a leading 0 tell.
// Blanks may stand before it; a digit that would not fit ends it. Returns the
// characters read.
size_t zendo_strtoull_n(int base, std::string_view text, uint64_t& value);

}  // namespace Quellex
