// The dates of Date and Received fields.
#pragma once

#include <cstdint>
#include <ctime>
#include <string_view>

namespace Quellex {

// The date in a field's value, from its day to its zone: "5 Feb 2008 10:00:00
// +0100". Empty when there is none, or none with a zone.
std::string_view zendo_find_date(std::string_view value);

// Seconds since 1970, -1 for a date that does not exist or an unknown zone. The
// zone is added to the time, not subtracted: what compares such times relies on it.
int64_t zendo_parse_date(std::string_view date);

// Seconds since 1970 of the date in a Date or Received field, as mail programs read it: the zone is taken
// off, one that nobody knows counts as UTC, and a year may have two digits. -1 without one that makes sense.
int64_t mail_time(std::string_view value);

// The month that a name starts with, by its first three letters: 0 to 11, -1 for none.
int zendo_month(std::string_view name);

// Seconds since 1970 of a UTC date; carries what is out of range into the next
// field and fills in the weekday and the day of the year. -1 before 1970.
int64_t utc_time(std::tm& fields);

}  // namespace Quellex
