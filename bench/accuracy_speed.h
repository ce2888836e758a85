#pragma once

#include <string>

namespace Quellex {

// Prints how fast and in how much memory an engine scores that has learnt half of the mail.
void measureSpeed(const char* ham, const char* spam, const std::string& configuration);

// What measureSpeed starts this program for, with "--crowd" and these arguments.
void scoreInCrowd(const char* folder, const char* start, const char* ham, const char* spam);

}  // namespace Quellex
