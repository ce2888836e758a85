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
// Items closer to undecided than this say nothing: those with odds below 9 to 1.
inline constexpr double kLeastDeviation = 0.4;

// Points for each unit of a group's log-odds, in the order of EvidenceGroup.
inline constexpr std::array<double, 7> kPointsPerLogOdds = {5, 2.5, 5, 5, 5, 7.5, 2.5};

// Up to so many points every piece of what was learnt counts in full. Beyond it, the rest counts
// less and less and never reaches the second number: who wants to be very sure still finds a
// threshold above 90 that makes a difference.
inline constexpr double kFullPoints = 40;
inline constexpr double kMostPoints = 49;

// From so many messages of each kind on, what is learnt counts in full; before, rules whose points
// are guesses make up for the rest.
inline constexpr int32_t kMessagesToBeSure = 200;

}  // namespace Quellex::calibration
