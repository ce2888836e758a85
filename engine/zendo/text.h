// Small text routines of the kit and the fixed tables that they look into.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <ctime>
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

// The character that an HTML entity name (without "&" and ";") stands for, 0 for none.
char32_t entity_lookup(std::string_view name);

struct zendo_phone_country {
  int code = 0;        // the calling code, such as 44
  size_t digits = 0;   // how many digits it has
  int min_length = 0;  // digits of a national number behind it
  int max_length = 0;
};
// Reads the shortest calling code at the start of the digits, looking at the
// first max_digits of them. False when there is none.
bool check_phone_cc(std::string_view digits, size_t max_digits, zendo_phone_country& result);

// Seconds since 1970 of a UTC date; carries what is out of range into the next
// field and fills in the weekday and the day of the year. -1 before 1970.
int64_t utc_time(std::tm& fields);

}  // namespace Quellex
