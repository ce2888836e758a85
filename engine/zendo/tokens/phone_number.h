#pragma once

#include <string>
#include <string_view>

#include "engine/zendo/text/token.h"

namespace Quellex {

// Judges groups of digits that look like a telephone number. True with its
// digits, behind an x when they start with a country's calling code; false for
// dates, amounts and other sequences.
bool zendo_recognise_phone(std::string_view candidate, std::string& number, zendo_phone_info& info);

struct zendo_phone_country {
  int code = 0;        // the calling code, such as 44
  size_t digits = 0;   // how many digits it has
  int min_length = 0;  // digits of a national number behind it
  int max_length = 0;
};
// Reads the shortest calling code at the start of the digits, looking at the
// first max_digits of them. False when there is none.
bool check_phone_cc(std::string_view digits, size_t max_digits, zendo_phone_country& result);

// What a candidate reduces to: its digits, with these marks for a leading "+" and for brackets.
constexpr char ZENDO_PHONE_INTERNATIONAL = 'x';
constexpr char ZENDO_PHONE_BRACKET = 'v';
// Brings such a number into the form of the token, and finds its calling code if it has one. False when the
// code is none, or the number doesn't fit it.
bool zendo_normalise_phone(std::string& number, int& country_code);

}  // namespace Quellex
