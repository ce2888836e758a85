#include "engine/message/checks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "engine/base/text.h"
#include "engine/message/rule_run.h"
#include "engine/options/settings.h"
#include "engine/rules/calibration.h"
#include "engine/rules/spam_odds.h"

namespace Quellex {
namespace {

int32_t wholePoints(double points) { return static_cast<int32_t>(std::lround(points)); }

// ---- What the message is like

// Mail that no reader can take apart was often made so on purpose.
void checkScan(Hearing& hearing) {
  constexpr int32_t kPoints = 10;
  if (hearing.record.brokeOff) hearing.add("scan", {}, kPoints, "the message could not be read to its end");
}

void checkCharsets(Hearing& hearing) {
  const auto& blocked = hearing.settings.analysis.blockedCharsets;
  for (const auto& charset : hearing.record.charsets) {
    if (const auto found = blocked.find(charset); found != blocked.end()) {
      hearing.add("charset", charset, found->second, "blocked character set");
    }
  }
}

void checkRules(Hearing& hearing) {
  if (!hearing.settings.rules.enable_rules) return;
  for (const QXRule* rule :
       runRules(hearing.rules.ruleSet, hearing.record, [&] { return !hearing.time.isSpent(); })) {
    hearing.learnt.ruleIds.push_back(rule->id);
    hearing.phishing |= rule->category == kPhishingCategory;
    const int32_t points = rule->isGuess && hearing.wordsTrained ? 0 : wholePoints(rule->score);
    if (points != 0) hearing.add("rule", intToString(rule->id), points, rule->explanation);
  }
}

// ---- What was learnt

double soften(double points) {
  using calibration::kFullPoints;
  using calibration::kMostPoints;
  const double size = std::abs(points);
  if (size <= kFullPoints) return points;
  const double rest = (kMostPoints - kFullPoints) * (1 - std::exp((kFullPoints - size) / kFullPoints));
  return std::copysign(kFullPoints + rest, points);
}

void checkHistories(Hearing& hearing) {
  constexpr std::array<const char*, 7> kGroupNames = {"text", "pairs",  "links", "header",
                                                      "form", "relays", "rules"};
  if (!hearing.wordsTrained) return;

  const auto words = hearing.engine.wordHistory();
  const auto rules = hearing.engine.ruleHistoryReady() ? hearing.engine.ruleHistory() : nullptr;
  const auto judgements = judgeByHistory(*words, rules.get(), hearing.learnt);
  const auto pointsOf = [](const Judgement& judgement) {
    return judgement.logOdds * calibration::kPointsPerLogOdds[static_cast<size_t>(judgement.group)];
  };
  double sum = 0;
  for (const auto& judgement : judgements) sum += pointsOf(judgement);
  const double share = sum == 0 ? 1 : soften(sum) / sum;  // the same for every group
  for (const auto& judgement : judgements) {
    std::string strongest;
    joinStrings(strongest, judgement.strongest, ", ");
    hearing.add("learnt", kGroupNames[static_cast<size_t>(judgement.group)],
                wholePoints(pointsOf(judgement) * share), std::move(strongest));
  }
}

void checkMessageOffset(Hearing& hearing) {
  const int32_t offset = hearing.engine.getScoreOffset(hearing.learnt.fingerprint);
  if (offset != 0) hearing.add("message", {}, offset, "this text was sorted before");
}

// Last, for it compares with what the others found.
void checkSender(Hearing& hearing) {
  if (hearing.learnt.senders.empty()) return;
  const std::string& sender = hearing.learnt.senders.front();
  const int32_t offset = hearing.engine.getAddressOffset(sender);
  if (offset != 0) hearing.add("address", sender, offset, "known address");

  if (hearing.forTraining) return;  // the message has been counted when it arrived
  const auto score = static_cast<int32_t>(judge(hearing.evidence).score);
  const int32_t blended = hearing.engine.lookupAddressScore(sender, score);
  if (blended != score) hearing.add("address", sender, blended - score, "earlier messages of this sender");
}

constexpr std::array<std::pair<const char*, void (*)(Hearing&)>, 6> kChecks = {{
    {"scan", checkScan},
    {"charset", checkCharsets},
    {"rule", checkRules},
    {"learnt", checkHistories},
    {"message", checkMessageOffset},
    {"address", checkSender},
}};

}  // namespace

void runChecks(Hearing& hearing) {
  for (const auto& [name, check] : kChecks) {
    if (hearing.time.isSpent()) {
      hearing.add(name, {}, 0, "left out: no time");
    } else {
      check(hearing);
    }
  }
}

}  // namespace Quellex
