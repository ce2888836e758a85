#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <limits>

namespace Quellex {

// Messages are counted in fifteenths, so that automatic training can count for less
// than training by hand.
inline constexpr int32_t kCountsPerMessage = 15;

constexpr int32_t wholeMessages(int32_t counts) {
  return counts / kCountsPerMessage + (counts % kCountsPerMessage * 2 >= kCountsPerMessage ? 1 : 0);
}

// How much a message counts that is trained with this weight and this score (0 to 100):
// the more, the farther the score lies from the undecided 50.
constexpr int32_t countsFor(int weight, int score) {
  const int distance = std::clamp(score, 0, 100) - 50;
  return weight <= 0 ? 0 : (weight * (distance < 0 ? -distance : distance) + 49) / 50;
}

constexpr int32_t addCounts(int32_t a, int32_t b) {
  constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
  return static_cast<int32_t>(std::clamp<int64_t>(int64_t{a} + b, 0, kMost));
}

}  // namespace Quellex
