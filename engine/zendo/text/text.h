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
inline size_t zendo_parse_number(int base, std::string_view text, uint64_t& value) {
  return zendo_strtoull_n(base, text, value);
}
inline size_t zendo_parse_decimal(std::string_view text, uint64_t& value) {
  return zendo_strtoull_n(10, text, value);
}
// The same with a sign, but all digits are read: a number that does not fit gives
// the largest or the smallest one.
size_t zendo_strtoll(int base, std::string_view text, int64_t& value);

// 0 for equal bytes, 1 for texts of different length, else -1 or 1 by the first byte
// that differs.
int zendo_bytes_compare(std::string_view a, std::string_view b);

}  // namespace Quellex
