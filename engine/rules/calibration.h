#pragma once

#include <array>
#include <cstdint>

// The numbers that turn learnt counts into points. They were fitted with bench/accuracy on
// real mail; docs/scoring.md says how. Change them only with that program's table.
namespace Quellex::calibration {

// An item seen n times counts as if it had also been seen this often in a message that could
// be either.
inline constexpr double kPriorStrength = 0.1;
// No single item is surer than this.
inline constexpr double kSurest = 0.999;
// Items closer to undecided than this say nothing.
inline constexpr double kLeastDeviation = 0.3;

// Points for each unit of a group's log-odds, in the order of WordGroup.
inline constexpr std::array<double, 4> kPointsPerLogOdds = {4, 4, 4, 4};

// What the histories add to a score or take away at most.
inline constexpr int32_t kMostHistoryPoints = 45;

}  // namespace Quellex::calibration
