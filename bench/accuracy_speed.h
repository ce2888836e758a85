#pragma once

#include <string>

namespace Quellex {

// Prints how many messages the threads of one engine score, against as many processes with an engine each.
void measureSpeed(const char* ham, const char* spam, const std::string& configuration);

// What measureSpeed starts this program for, with "--crowd" and these arguments.
void scoreInCrowd(const char* folder, const char* start, const char* ham, const char* spam);

}  // namespace Quellex
