/*
 * Turns pieces of evidence into a score and keeps the reasons that explain it. judge() and
 * scoreOf() share one summation, so they agree on the same evidence and limits. Whatever a limit
 * takes off or adds is entered as a reason of its own, which keeps the sum of the reasons equal to
 * the score. hideLearnt() restores that balance after taking reasons out, and the last functions
 * write the reasons as text.
 */
#include "engine/message/record/evidence.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr const char* kCut = "cut";

std::string lineOf(const Evidence& reason, bool withText) {
  std::string line = formatString("%+d %s", reason.points, reason.source.c_str());
  if (!reason.name.empty()) line += ' ' + printable(reason.name);
  if (withText && !reason.text.empty()) line += " (" + printable(reason.text) + ')';
  return line;
}

struct Sum {
  int64_t contentCut = 0;  // taken off the content's points before others follow; 0 when none do
  int64_t points = 0;      // all points after that cut
  int32_t score = 0;
};

Sum sumUp(const std::vector<Evidence>& evidence, ScoreLimits limits, Origin last) {
  int64_t content = kUndecidedScore;
  int64_t others = 0;
  for (const auto& reason : evidence) {
    // This relies on the order of the Origin values. The sums have 64 bits, so that large points
    // can't overflow them.
    if (reason.origin <= last) (reason.origin == Origin::content ? content : others) += reason.points;
  }
  const int32_t highest = others == 0 ? std::min(limits.content, limits.whole) : limits.whole;
  Sum sum;
  // The content is cut before the others count, so they move the score from the limit. With a
  // content limit of 80, content points of +60 and others of -20, the content reaches 110, the cut
  // is -30 and the score 60. Without the others the final clamp alone yields 80.
  if (others != 0) sum.contentCut = std::min<int64_t>(std::max(limits.content, 1) - content, 0);
  sum.points = content + sum.contentCut + others;
  // The upper bound is itself kept within 1 to 99, as std::clamp needs bounds in the right order.
  sum.score = static_cast<int32_t>(std::clamp<int64_t>(sum.points, 1, std::clamp(highest, 1, 99)));
  return sum;
}

}  // namespace

Verdict judge(std::vector<Evidence> evidence, ScoreLimits limits) {
  const Sum sum = sumUp(evidence, limits, Origin::network);
  Verdict verdict{static_cast<unsigned>(sum.score), std::move(evidence)};
  verdict.reasons.insert(verdict.reasons.begin(), {"start", {}, kUndecidedScore, {}});
  const auto cut = [&](int64_t points, std::string text) {
    verdict.reasons.push_back({kCut, {}, static_cast<int32_t>(points), std::move(text)});
  };
  if (sum.contentCut != 0) cut(sum.contentCut, "the content counts up to " + intToString(limits.content));
  // At most one of these two applies: 120 points end at 99 with a cut of -21, while -5 points are
  // raised to 1 by +6.
  if (sum.score < sum.points) cut(sum.score - sum.points, "a score ends at " + intToString(sum.score));
  if (sum.score > sum.points) cut(sum.score - sum.points, "a score begins at 1");
  return verdict;
}

int32_t scoreOf(const std::vector<Evidence>& evidence, ScoreLimits limits, Origin last) {
  return sumUp(evidence, limits, last).score;
}

Verdict fixedVerdict(unsigned score, std::string source, std::string text) {
  return {score, {{std::move(source), {}, static_cast<int32_t>(score), std::move(text)}}, true};
}

void hideLearnt(Verdict& verdict) {
  if (std::erase_if(verdict.reasons, [](const Evidence& reason) { return reason.isLearnt; }) == 0) return;
  // The reasons that tell what was cut off go, too: they would tell more of the learnt points than the score.
  std::erase_if(verdict.reasons, [](const Evidence& reason) { return reason.source == kCut; });
  // For a score of 99 made of start 50, a rule's +30, a learnt +40 and a cut of -21, the visible
  // reasons give 80, so the rest is 19.
  auto rest = static_cast<int32_t>(verdict.score);
  for (const Evidence& reason : verdict.reasons) rest -= reason.points;
  if (rest != 0) verdict.reasons.push_back({"rest", {}, rest, "learnt or cut off"});
}

std::string summaryOf(const Verdict& verdict, size_t longest, bool withTexts) {
  std::string summary;
  for (const auto& reason : verdict.reasons) {
    if (!summary.empty()) summary += ", ";
    summary += lineOf(reason, withTexts);
  }
  if (summary.size() > longest) {
    // Texts are dropped before anything is cut off. The second call has none, so it can't call
    // itself again.
    if (withTexts) return summaryOf(verdict, longest, false);
    summary.resize(longest);
  }
  return summary;
}

std::string explanationOf(const Verdict& verdict) {
  std::string text;
  for (const auto& reason : verdict.reasons) text += lineOf(reason, true) + '\n';
  return text;
}

std::string printable(std::string_view text) {
  std::string result;
  for (const char c : text) {
    const auto byte = static_cast<uint8_t>(c);
    if (c >= ' ' && c <= '~' && c != '<' && c != '>') result += c;
    // Bytes from 0x80 to 0xbf only continue a character and vanish, so a two-byte letter gives one
    // "?". Control characters, line breaks among them, vanish too.
    if (byte >= 0xc0) result += '?';  // the first byte of a character
  }
  return result;
}

}  // namespace Quellex
