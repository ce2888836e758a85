#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// What a reason is drawn from.
enum class Origin : uint8_t {
  content,  // the message itself
  sender,   // what the engine knows of who sent it and where it leads
  network,  // what others were asked
};

// One reason for a score.
struct Evidence {
  std::string source;  // the check that found it
  std::string name;    // which one: a rule's id, a character set, ...; may be empty
  int32_t points = 0;  // on the scale of the score
  std::string text;    // for a person to read; may hold words of the message
  Origin origin = Origin::content;
  bool isLearnt = false;  // it tells what the user's own mail has taught
};

inline constexpr int32_t kUndecidedScore = 50;

// Score and reasons: the points of all reasons together are the score.
struct Verdict {
  unsigned score = kUndecidedScore;
  std::vector<Evidence> reasons;
  bool fixed = false;  // by a list or by our own header, not by points
};

struct ScoreLimits {
  int32_t content = 100;  // for the start value and the content's points together
  int32_t whole = 99;
};

// Weighs the evidence: the start value and all points, within the limits and at least 1. The start
// value becomes the first reason, what was cut off the last ones.
Verdict judge(std::vector<Evidence> evidence, ScoreLimits limits = {});
// The score of that verdict. Reasons whose origin comes after `last` don't count.
int32_t scoreOf(const std::vector<Evidence>& evidence, ScoreLimits limits, Origin last = Origin::network);

// A verdict that needs no points: 0 for a message that is surely wanted, 100 for spam.
Verdict fixedVerdict(unsigned score, std::string source, std::string text);

// Takes the learnt reasons out, for callers who may know the score, but not what the user's mail has taught.
// One reason without a name makes up for their points.
void hideLearnt(Verdict& verdict);

// The reasons in one line, as "50 start, +12 rule 1003 (text)", at most this long.
std::string summaryOf(const Verdict& verdict, size_t longest, bool withTexts = true);
// The reasons with their texts, a line each.
std::string explanationOf(const Verdict& verdict);

// The part of a text that may leave the system inside a header or a reply: printable ASCII
// without "<" and ">", a "?" for each other character.
std::string printable(std::string_view text);

}  // namespace Quellex
