#pragma once

#include <array>
#include <cstdint>

// The numbers that turn learnt counts into points. They were fitted with bench/accuracy on
// real mail; docs/scoring.md says how. Change them only with that program's table.
namespace Quellex::calibration {

// Added to both counts of a word or a rule before they are compared.
inline constexpr double kUnseen = 0.1;
// No single item is surer than this.
inline constexpr double kSurest = 0.999;
// Items closer to undecided than this say nothing.
inline constexpr double kLeastDeviation = 0.4;

// Points for each unit of a group's log-odds, in the order of EvidenceGroup.
inline constexpr std::array<double, 6> kPointsPerLogOdds = {4, 4, 4, 4, 6, 2};

// What the histories add to a score or take away at most.
inline constexpr int32_t kMostHistoryPoints = 45;

}  // namespace Quellex::calibration
