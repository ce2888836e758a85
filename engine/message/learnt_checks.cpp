/*
 * Turns what the engine has learnt into evidence: word and rule histories, an offset kept for the
 * message's fingerprint, and what is known of the sender's address. The checks share only the
 * Hearing and add their points to it. Order matters for the address check, which blends the score
 * reached so far with the sender's earlier ones, so evidence added later is not part of that
 * blend.
 */
#include "engine/message/learnt_checks.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/base/text.h"
#include "engine/rules/calibration.h"
#include "engine/rules/spam_odds.h"

namespace Quellex {
namespace {

// Leaves sums up to kFullPoints as they are and lets larger ones approach kMostPoints ever more
// slowly. A size of twice kFullPoints gets 1 - 1/e, about 63%, of the gap between the two. The
// sign is kept.
double soften(double points) {
  using calibration::kFullPoints;
  using calibration::kMostPoints;
  const double size = std::abs(points);
  if (size <= kFullPoints) return points;
  const double rest = (kMostPoints - kFullPoints) * (1 - std::exp((kFullPoints - size) / kFullPoints));
  return std::copysign(kFullPoints + rest, points);
}

// How a person is told what decided: a rule by what it says, a word without its place where the name
// of the group tells it already.
std::string describe(EvidenceGroup group, const std::string& item, const QXRuleVector& rules) {
  if (group == EvidenceGroup::rules) {
    const QXRule* rule = rules.find(leadingInt(item));
    return rule && !rule->explanation.empty() ? rule->explanation : item;
  }
  const bool isMixed = group == EvidenceGroup::header || group == EvidenceGroup::form;
  // Without a colon find() gives npos, and npos + 1 wraps to 0, so the whole item stays.
  return isMixed ? item : item.substr(item.find(':') + 1);
}

}  // namespace

double surenessOf(const Hearing& hearing) {
  if (!hearing.wordsTrained) return 0;
  const MessageTotals seen = hearing.engine.wordHistory()->totals();
  // The rarer kind decides, so many ham messages can't make up for missing spam. A quarter of
  // kMessagesToBeSure gives 0.5, none gives 0.
  return std::sqrt(std::min(1.0, std::min(seen.ham, seen.spam) / double{calibration::kMessagesToBeSure}));
}

void checkHistories(Hearing& hearing) {
  constexpr std::array<const char*, 7> kGroupNames = {
      "words", "phrases", "links", "people and subject", "header fields", "servers", "rules"};
  if (!hearing.wordsTrained) return;

  const auto words = hearing.engine.wordHistory();
  const auto rules = hearing.engine.ruleHistoryReady() ? hearing.engine.ruleHistory() : nullptr;
  const auto judgements = judgeByHistory(*words, rules.get(), hearing.learnt, hearing.engine.log());
  const double sureness = surenessOf(hearing);
  const auto pointsOf = [sureness](const Judgement& judgement) {
    return sureness * judgement.logOdds *
           calibration::kPointsPerLogOdds[static_cast<size_t>(judgement.group)];
  };
  double sum = 0;
  for (const auto& judgement : judgements) sum += pointsOf(judgement);
  // Softening the sum and not each group keeps the groups' proportions. A sum of 0 would divide by
  // zero.
  const double share = sum == 0 ? 1 : soften(sum) / sum;  // the same for every group
  for (const auto& judgement : judgements) {
    const int32_t points = wholePoints(pointsOf(judgement) * share);
    if (points == 0) continue;
    std::vector<std::string> strongest;
    for (const auto& item : judgement.strongest) {
      strongest.push_back(describe(judgement.group, item, hearing.rules.ruleSet.rules));
    }
    std::string text;
    joinStrings(text, strongest, ", ");
    hearing.add("learnt", kGroupNames[static_cast<size_t>(judgement.group)], points, std::move(text));
  }
}

void checkMessageOffset(Hearing& hearing) {
  const int32_t offset = hearing.engine.getScoreOffset(hearing.learnt.fingerprint);
  if (offset != 0) hearing.add("message", {}, offset, "this text was sorted before");
}

void checkAddressHistory(Hearing& hearing) {
  if (hearing.learnt.senders.empty()) return;
  const std::string& sender = hearing.learnt.senders.front();
  const int32_t offset = hearing.engine.getAddressOffset(sender);
  if (offset != 0) hearing.add("address", sender, offset, "known address");

  if (hearing.forTraining) return;  // the message has been counted when it arrived
  // The score includes the offset added just above. Only the difference is added: 60 blended to 48
  // gives -12.
  const int32_t score = hearing.scoreSoFar();
  const int32_t blended = hearing.engine.lookupAddressScore(sender, score);
  if (blended != score) hearing.add("address", sender, blended - score, "earlier messages of this sender");
}

}  // namespace Quellex
