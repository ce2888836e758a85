#pragma once

#include <cstdint>
#include <string_view>

#include "engine/options/settings.h"

namespace Quellex {

class QXLog;

struct Limits {
  int32_t low;
  int32_t high;
};

// Turn the text of an option into its value. Each returns 0, or 1003 when the text was
// rejected, which leaves the target at `fallback`, or clamped. All but the access kind log
// what they change, at level 5.

// "yes" or "no" in any case.
int parseBoolOption(bool& target, std::string_view name, std::string_view value, bool fallback, QXLog& log);

// "no", "read-only", "read-write" or "yes" in any case.
int parseAccessOption(Access& target, std::string_view value, Access fallback);

// The number that the text begins with, 0 without one. 0 is never raised to the lower limit.
int parseIntOption(int32_t& target, std::string_view name, std::string_view value, int32_t fallback,
                   Limits limits, QXLog& log);

// "lo:hi". Only lo is held to the lower limit and only hi to the upper one; a text of one
// piece leaves the window. Always 0.
int parseRangeOption(ScoreWindow& window, std::string_view name, std::string_view value, Limits limits,
                     QXLog& log);

}  // namespace Quellex
