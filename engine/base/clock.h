#pragma once

#include <cstdint>
#include <string>

namespace Quellex {

// Wall-clock time since 1970-01-01 UTC.
struct TimeOfDay {
  int64_t seconds = 0;
  int32_t microseconds = 0;
};

TimeOfDay getTimeOfDay();

// Microseconds since a start taken with getTimeOfDay; 0 when the clock was set
// back in between.
uint64_t elapsedMicros(TimeOfDay start);

void sleepSeconds(int seconds);

// Local time as ctime writes it, without the line end: "Mon Dec 14 07:21:42 2026".
std::string timeText(int64_t seconds);

}  // namespace Quellex
