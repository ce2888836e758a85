#include "engine/message/checks/learnt_checks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "engine/base/text.h"
#include "engine/options/settings.h"
#include "engine/rules/calibration.h"
#include "engine/rules/spam_odds.h"

namespace Quellex {
namespace {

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

// How far the history is believed, from 0 to 1, by the number of messages that were learnt at all.
double maturityOf(const QXWordHistory& words) {
  const MessageTotals seen = words.totals();
  return std::sqrt(
      std::clamp(std::min(seen.ham, seen.spam) / double{calibration::kMessagesToBeSure}, 0.0, 1.0));
}

using Points = std::array<double, calibration::kPointsPerLogOdds.size()>;  // by group

// The groups that tell what a message says, whatever its sort.
constexpr std::initializer_list<EvidenceGroup> kSaid = {EvidenceGroup::text, EvidenceGroup::pairs,
                                                        EvidenceGroup::links};

void limitCopies(Points& points, std::initializer_list<EvidenceGroup> groups) {
  double sum = 0;
  for (const EvidenceGroup group : groups) sum += points[static_cast<size_t>(group)];
  if (sum >= -calibration::kMostForCopies) return;
  for (const EvidenceGroup group : groups)
    points[static_cast<size_t>(group)] *= calibration::kMostForCopies / -sum;
}

Points pointsOf(const std::vector<Judgement>& judgements, double maturity) {
  Points points{};
  for (const Judgement& judgement : judgements) {
    const auto group = static_cast<size_t>(judgement.group);
    points[group] = maturity * judgement.logOdds * calibration::kPointsPerLogOdds[group];
  }
  limitCopies(points, kSaid);
  limitCopies(points, {EvidenceGroup::form});
  limitCopies(points, {EvidenceGroup::build});
  return points;
}

void addGroup(Hearing& hearing, const char* source, const Judgement& judgement, int32_t points) {
  constexpr std::array<const char*, Points().size()> kNames = {
      "words", "phrases", "links", "people and subject", "header fields", "build", "servers", "rules"};
  std::vector<std::string> strongest;
  for (const auto& item : judgement.strongest) {
    strongest.push_back(describe(judgement.group, item, hearing.rules.ruleSet.rules));
  }
  std::string text;
  joinStrings(text, strongest, ", ");
  hearing.add(source, kNames[static_cast<size_t>(judgement.group)], points, std::move(text));
}

// Adds every group with this share of its points to the evidence. Returns what they gave together.
int32_t addGroups(Hearing& hearing, const char* source, const std::vector<Judgement>& judgements,
                  const Points& points, double share) {
  int32_t given = 0;
  for (const auto& judgement : judgements) {
    const int32_t whole = wholePoints(points[static_cast<size_t>(judgement.group)] * share);
    if (whole != 0) addGroup(hearing, source, judgement, whole);
    given += whole;
  }
  return given;
}

// What the groups may give together. A `sum` that speaks for spam is cut to how far wanted mail of this sort
// is known, or sorted spam is repeated: else mail would be marked for being unknown. What words, phrases and
// links give beyond a limit is only cut to how far mail of any sort is known: else one line in the header,
// such as References, would switch off what was taught.
double believed(const Points& points, double sum, const QXWordHistory& words, const LearntMessage& message) {
  const Familiarity familiarity = words.familiarity(message);
  if (sum <= 0 || familiarity.share() == 1) return soften(sum);
  double said = -calibration::kMostOfUnknown;
  for (const EvidenceGroup group : kSaid) said += points[static_cast<size_t>(group)];
  const double share = std::max(familiarity.share(), likenessToSpam(words, message));
  return soften(std::clamp(said * familiarity.ofAll, sum * share, sum));
}

const char* nameOfSort(const LearntMessage& message) {
  if (message.sort == MailSort::html) return "HTML mail that is no answer, from more senders";
  if (message.sort == MailSort::draft) return "mail without a trace of servers, from more senders";
  if (!message.list.empty()) return "mail of this list, from more people";
  if (message.sort == MailSort::conversation) return "answers, from more people";
  return "mail that is no answer, from more senders";
}

// Takes back what the groups have `given` beyond the `whole` that is believed, for the message's sort is
// unknown.
void doubtUnknownSort(Hearing& hearing, const QXWordHistory& words, double whole, int32_t given) {
  const Familiarity familiarity = words.familiarity(hearing.learnt);
  const int32_t doubt = wholePoints(whole) - given;
  if (familiarity.senders >= familiarity.enough || doubt >= 0) return;
  hearing.add("learnt", "too little", doubt,
              formatString("sort wanted %s: %zu of %zu", nameOfSort(hearing.learnt), familiarity.senders,
                           familiarity.enough));
}

void tellLackingKinds(Hearing& hearing) {
  const auto words = hearing.engine.wordHistory();
  if (!words || !hearing.settings.learning.enable_word_training) return;
  const MessageTotals seen = words->totals();
  const int32_t needed = hearing.settings.learning.min_training;
  std::string text;
  for (const auto& [kind, count] : {std::pair("wanted mail", seen.ham), std::pair("spam", seen.spam)}) {
    if (count < needed)
      text += formatString("%ssort more %s: %d of %d", text.empty() ? "" : "; ", kind, count, needed);
  }
  hearing.add("learnt", "too little", 0, std::move(text));
}

int32_t globalOffsetOf(const Hearing& hearing) {
  const LearntMessage& message = hearing.learnt;
  if (!hearing.settings.rules.enable_fingerprint_cache || message.fuzzyFingerprint.empty()) return 0;
  const GlobalOffsets& offsets = *hearing.rules.global.offsets;
  const int32_t ofText = offsets.getGlobalOffset(message.fingerprint);
  const int32_t ofWords = offsets.getGlobalOffset(message.fuzzyFingerprint);
  debugLog(hearing.engine.log(), 8,
           "offsetGlobal is %d, offsetGlobalNewHash is %d, oldHash is :%s: newHash is :%s:\n", ofText,
           ofWords, message.fingerprint.c_str(), message.fuzzyFingerprint.c_str());
  return ofText != 0 && (ofWords == 0 || ofText >= ofWords) ? ofText : ofWords;
}

}  // namespace

double surenessOf(const Hearing& hearing) {
  if (!hearing.wordsTrained) return 0;
  const auto words = hearing.engine.wordHistory();
  return maturityOf(*words) * words->familiarity(hearing.learnt).share();
}

void checkHistories(Hearing& hearing) {
  if (!hearing.wordsTrained) return tellLackingKinds(hearing);

  const auto words = hearing.engine.wordHistory();
  const auto rules = hearing.engine.ruleHistoryReady() ? hearing.engine.ruleHistory() : nullptr;
  const auto judgements = judgeByHistory(*words, rules.get(), hearing.learnt, hearing.engine.log());
  const Points points = pointsOf(judgements, maturityOf(*words));
  const double sum = std::accumulate(points.begin(), points.end(), 0.0);
  if (sum == 0) return;
  const int32_t given = addGroups(hearing, "learnt", judgements, points, soften(sum) / sum);
  if (sum > 0) doubtUnknownSort(hearing, *words, believed(points, sum, *words, hearing.learnt), given);
}

void checkGlobalWords(Hearing& hearing) {
  const auto& words = hearing.rules.global.words;
  if (!words || !hearing.settings.rules.extended_rules2 ||
      !words->isTrained(hearing.settings.learning.min_training))
    return;
  const double share = 1 - surenessOf(hearing);
  if (share <= 0) return;

  const auto judgements = judgeByHistory(*words, nullptr, hearing.learnt, hearing.engine.log());
  const Points points = pointsOf(judgements, maturityOf(*words));
  const double sum = std::accumulate(points.begin(), points.end(), 0.0);
  if (sum == 0) return;
  const double whole = believed(points, sum, *words, hearing.learnt);
  addGroups(hearing, "shared", judgements, points, share * whole / sum);
}

void checkMessageOffset(Hearing& hearing) {
  if (const int32_t own = hearing.engine.getScoreOffset(hearing.learnt)) {
    hearing.add("message", {}, own, "this text was sorted before");
  } else if (const int32_t global = globalOffsetOf(hearing)) {
    hearing.add("message", {}, global, "the rule server knows this text");
  }
}

void checkAddressHistory(Hearing& hearing) {
  constexpr int32_t kMostPoints = 20;  // anybody can write a friend's address
  if (hearing.learnt.senders.empty()) return;
  const std::string& sender = hearing.learnt.senders.front();
  const int32_t trust = std::clamp(hearing.engine.getAddressOffset(sender), -kMostPoints, kMostPoints);
  if (trust != 0) hearing.add("address", sender, -trust, "known address");

  if (hearing.forTraining) return;  // the message has been counted when it arrived
  const int32_t score = hearing.scoreSoFar();
  const int32_t blended = hearing.engine.lookupAddressScore(sender, score, hearing.mayTeach);
  // Earlier scores of the sender may make up for points that came from the network. Such evidence counts as
  // the network's, too, so that the engine doesn't learn from it.
  if (score != scoreOf(hearing.evidence, hearing.limits, Origin::sender)) hearing.origin = Origin::network;
  if (blended != score) hearing.add("address", sender, blended - score, "earlier messages of this sender");
}

}  // namespace Quellex
