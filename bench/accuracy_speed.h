#pragma once

#include <string>

namespace Quellex {

// Prints how many messages the threads of one engine score, against as many processes with an engine each.
void measureSpeed(const char* ham, const char* spam, const std::string& configuration);

// Scores as one of the processes that measureSpeed starts, by "--crowd" and these arguments. Begins at
// `start` and prints how many messages it scored.
void scoreInCrowd(const char* folder, const char* start, const char* ham, const char* spam);

}  // namespace Quellex
