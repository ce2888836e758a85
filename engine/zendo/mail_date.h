// The dates of Date and Received fields.
#pragma once

#include <cstdint>
#include <string_view>

namespace Quellex {

// The date in a field's value, from its day to its zone: "5 Feb 2008 10:00:00
// +0100". Empty when there is none, or none with a zone.
std::string_view zendo_find_date(std::string_view value);

// Seconds since 1970, -1 for a date that does not exist or an unknown zone. The
// zone is added to the time, not subtracted: what compares such times relies on it.
int64_t zendo_parse_date(std::string_view date);

}  // namespace Quellex
