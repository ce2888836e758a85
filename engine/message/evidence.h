#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Quellex {

// One reason for a score.
struct Evidence {
  std::string source;  // the check that found it: "rule", "words", "address", ...
  std::string name;    // which one: a rule's id, a character set, ...
  int32_t points = 0;  // on the scale of the score
  std::string text;    // for a person to read
};

// Score and reasons together: the reasons' points and the start value add up to the score.
struct Verdict {
  unsigned score = 50;
  std::vector<Evidence> evidence;
  bool fixed = false;  // by a list or by our own header, not by points
};

// Turns evidence into a score: 50 and all points, cut to 1 to 99. What was cut off
// becomes the last piece of evidence.
Verdict judge(std::vector<Evidence> evidence);

}  // namespace Quellex
