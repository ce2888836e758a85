#pragma once

#include <chrono>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

// Times as the window programs write them for each other: in console.txt and in `LastOEScan`.
namespace Quellex {

// The local time as "MM/DD/YYYY hh:mm:ss".
std::string dateTimeText(std::time_t time);

// Reads that form, also with a year of two digits. Nothing for any other text.
std::optional<std::time_t> parseDateTime(std::string_view text);

// The time between two scans of the mail folders. `oe_scan_frequency` counts minutes, but for 3600
// and 86400: these are one day, and so is an empty text.
std::chrono::minutes scanInterval(std::string_view oe_scan_frequency);

}  // namespace Quellex
