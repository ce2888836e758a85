#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Numbers as a person types them into a box or a file.
namespace Quellex {

// A sign, digits with a decimal point or without, an exponent, blanks around it all.
std::optional<double> realNumber(std::string_view text);

// Rounded to the nearest, a half to the even neighbour. Nothing beyond 32 bits.
std::optional<int32_t> wholeNumber(std::string_view text);

// The number that the programs read from a setting: the digits that it begins with. A text without any stays
// as it is, so that the user sees what is wrong.
std::string numberAsRead(std::string_view text);

}  // namespace Quellex
