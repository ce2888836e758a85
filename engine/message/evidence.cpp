/*
 * Adds up the points of all reasons into a score and writes the reasons out as text. The points
 * listed in a judged verdict add up to its score: the starting value goes in front, and a cut at
 * either end becomes a reason of its own. Summary and explanation share one line format, which
 * makes names and texts printable.
 */
#include "engine/message/evidence.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"

namespace Quellex {
namespace {

std::string lineOf(const Evidence& reason, bool withText) {
  std::string line = formatString("%+d %s", reason.points, reason.source.c_str());
  if (!reason.name.empty()) line += ' ' + printable(reason.name);
  if (withText && !reason.text.empty()) line += " (" + printable(reason.text) + ')';
  return line;
}

}  // namespace

Verdict judge(std::vector<Evidence> evidence, int32_t highest) {
  int64_t sum = kUndecidedScore;
  for (const auto& reason : evidence) sum += reason.points;
  // With 99 as the highest, a sum of 130 gives 99 and a "cut" of -31; a sum of -20 gives 1 and a
  // "cut" of +21.
  const int64_t score = std::clamp<int64_t>(sum, 1, std::clamp(highest, 1, 99));

  Verdict verdict;
  verdict.score = static_cast<unsigned>(score);
  verdict.reasons = std::move(evidence);
  verdict.reasons.insert(verdict.reasons.begin(), {"start", {}, kUndecidedScore, {}});
  if (score != sum) {
    verdict.reasons.push_back({"cut",
                               {},
                               static_cast<int32_t>(score - sum),
                               score < sum ? "a score ends at " + intToString(static_cast<int32_t>(score))
                                           : "a score begins at 1"});
  }
  return verdict;
}

Verdict fixedVerdict(unsigned score, std::string source, std::string text) {
  return {score, {{std::move(source), {}, static_cast<int32_t>(score), std::move(text)}}, true};
}

std::string summaryOf(const Verdict& verdict, size_t longest, bool withTexts) {
  std::string summary;
  for (const auto& reason : verdict.reasons) {
    if (!summary.empty()) summary += ", ";
    summary += lineOf(reason, withTexts);
  }
  if (summary.size() > longest) {
    // The texts are given up first when space is short; the second pass has none, so it can't call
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
    // The bytes that continue a character are below 0xc0 and vanish, so "café" becomes "caf?".
    if (byte >= 0xc0) result += '?';  // the first byte of a character
  }
  return result;
}

}  // namespace Quellex
