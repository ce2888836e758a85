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
#include "engine/sender/address_lists.h"

namespace Quellex {
namespace {

int32_t wholePoints(double points) { return static_cast<int32_t>(std::lround(points)); }

// ---- What the message is like

// No mail program builds what can't be taken apart: who hides a text that way is marked for it.
void checkScan(Hearing& hearing) {
  constexpr int32_t kPoints = 40;
  if (hearing.record.scan == MessageRecord::Scan::brokeOff) {
    hearing.add("scan", {}, kPoints, "built so that it can't be read to its end");
  } else if (hearing.record.scan == MessageRecord::Scan::failed) {
    hearing.add("scan", {}, 0, "left out: the mail reader failed");
  }
}

// Only for people who named their addresses.
void checkRecipients(Hearing& hearing) {
  const auto& sender = hearing.settings.sender;
  const auto& lists = hearing.engine.addressLists();
  if (!sender.restrict_to_me || !lists.hasMyAddresses() || lists.isMyAddress(hearing.learnt.recipients))
    return;
  hearing.add("recipient", {}, sender.restrict_to_me_factor, "not sent to one of your addresses");
}

void checkCharsets(Hearing& hearing) {
  const auto& blocked = hearing.settings.analysis.blockedCharsets;
  for (const auto& charset : hearing.record.charsets) {
    if (const auto found = blocked.find(charset); found != blocked.end()) {
      hearing.add("charset", charset, found->second, "blocked character set");
    }
  }
}

// How much the word history is to be believed, from 0 to 1. While it grows, it takes over from the
// rules whose points are guesses.
double surenessOf(const Hearing& hearing) {
  if (!hearing.wordsTrained) return 0;
  const MessageTotals seen = hearing.engine.wordHistory()->totals();
  return std::sqrt(std::min(1.0, std::min(seen.ham, seen.spam) / double{calibration::kMessagesToBeSure}));
}

void checkRules(Hearing& hearing) {
  if (!hearing.settings.rules.enable_rules) return;
  const double guesses = 1 - surenessOf(hearing);
  for (const QXRule* rule :
       runRules(hearing.rules.ruleSet, hearing.record, [&] { return !hearing.time.isSpent(); })) {
    hearing.learnt.ruleIds.push_back(rule->id);
    hearing.phishing |= rule->category == kPhishingCategory;
    const int32_t points = wholePoints(rule->isGuess ? rule->score * guesses : rule->score);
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

// How a person is told what decided: a rule by what it says, a word without its place where the name
// of the group tells it already.
std::string describe(EvidenceGroup group, const std::string& item, const QXRuleVector& rules) {
  if (group == EvidenceGroup::rules) {
    const QXRule* rule = rules.find(leadingInt(item));
    return rule && !rule->explanation.empty() ? rule->explanation : item;
  }
  const bool isMixed = group == EvidenceGroup::header || group == EvidenceGroup::form;
  return isMixed ? item : item.substr(item.find(':') + 1);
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

constexpr std::array<std::pair<const char*, void (*)(Hearing&)>, 7> kChecks = {{
    {"scan", checkScan},
    {"recipient", checkRecipients},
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
