/*
 * Splits the wall clock's microseconds into seconds and a rest, and joins them again to measure a
 * span. Also sleeps, and writes times as text.
 */
#include "engine/base/clock.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

#include "engine/base/text.h"
#include "platform/clock.h"

namespace Quellex {

TimeOfDay getTimeOfDay() {
  const int64_t now = platform::wallMicroseconds();
  return {now / 1'000'000, static_cast<int32_t>(now % 1'000'000)};
}

uint64_t elapsedMicros(TimeOfDay start) {
  const int64_t elapsed = platform::wallMicroseconds() - (start.seconds * 1'000'000 + start.microseconds);
  // A negative difference would turn into a huge number in the unsigned result.
  return static_cast<uint64_t>(std::max<int64_t>(elapsed, 0));
}

void sleepSeconds(int seconds) { std::this_thread::sleep_for(std::chrono::seconds(seconds)); }

std::string timeText(int64_t seconds) {
  char buffer[64];  // ctime_r asks for 26, and for more in years beyond 9999
  const time_t time = seconds;
  const char* text = ctime_r(&time, buffer);
  // ctime_r gives null for a time it can't express; that becomes an empty text.
  return text ? std::string(trimmed(text)) : std::string();
}

}  // namespace Quellex
