#include "engine/rules/spam_odds.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/rules/calibration.h"

namespace Quellex {
namespace {

constexpr size_t kGroups = calibration::kPointsPerLogOdds.size();
constexpr size_t kItemsToName = 4;

EvidenceGroup groupOf(WordPlace place) {
  switch (place) {
    case WordPlace::text:
      return EvidenceGroup::text;
    case WordPlace::pair:
      return EvidenceGroup::pairs;
    case WordPlace::link:
      return EvidenceGroup::links;
    case WordPlace::field:
    case WordPlace::charset:
      return EvidenceGroup::form;
    case WordPlace::relay:
      return EvidenceGroup::relays;
    default:
      return EvidenceGroup::header;
  }
}

// ln of the chance that `items` random probabilities give at least this much evidence: the
// upper tail of the chi-square distribution. It stays exact where the tail itself is too
// small for a double.
double logTail(double evidence, int32_t items) {
  constexpr double kLarge = 1e250;
  double term = 1;
  double sum = 1;
  double scale = 0;
  for (int32_t i = 1; i < items; ++i) {
    term *= evidence / i;
    sum += term;
    if (sum > kLarge) {
      term /= kLarge;
      sum /= kLarge;
      scale += std::log(kLarge);
    }
  }
  return std::min(0.0, std::log(sum) + scale - evidence);
}

// How many times likelier the item is in spam. Both counts get the same small addition before
// they are compared, so an item of which little is known says little, and one that a large
// collection of ham never had says more than one that a small collection never had.
double spamProbability(int32_t ham, int32_t spam, const MessageTotals& totals) {
  const double odds = (spam + calibration::kUnseen) / (ham + calibration::kUnseen) * std::max(totals.ham, 1) /
                      std::max(totals.spam, 1);
  return std::clamp(odds / (1 + odds), 1 - calibration::kSurest, calibration::kSurest);
}

bool isTelling(double probability) { return std::abs(probability - 0.5) > calibration::kLeastDeviation; }

}  // namespace

void SpamOdds::add(double probability) {
  ++count_;
  hamEvidence_ -= std::log(probability);
  spamEvidence_ -= std::log1p(-probability);
}

double SpamOdds::logarithm() const {
  if (count_ == 0) return 0;
  // A text's words are not independent: twice the words are not twice the evidence.
  return (logTail(hamEvidence_, count_) - logTail(spamEvidence_, count_)) / std::sqrt(count_);
}

std::vector<Judgement> judgeByHistory(const QXWordHistory& words, const QXRuleHistory* rules,
                                      const LearntMessage& message, QXLog& log) {
  struct Telling {
    double probability;
    const WordSet::Word* word;  // null for a rule
    int32_t rule;
  };
  std::array<SpamOdds, kGroups> odds;
  std::array<std::vector<Telling>, kGroups> telling;
  const auto weigh = [&](EvidenceGroup group, double probability, const WordSet::Word* word, int32_t rule) {
    if (!isTelling(probability)) return;
    odds[static_cast<size_t>(group)].add(probability);
    telling[static_cast<size_t>(group)].push_back({probability, word, rule});
  };

  const auto known = words.lookUp(message.words);
  const bool isLogged = log.verboseLevel() >= 8;
  for (const auto& [word, ham, spam] : known.words) {
    const double probability = spamProbability(ham, spam, known.totals);
    weigh(groupOf(word->place), probability, word, 0);
    if (isLogged && isTelling(probability)) {
      debugLog(log, 8, "Local Word hit --%s-- %g\n", std::string(message.words.text(*word)).c_str(),
               probability);
    }
  }
  if (rules) {
    const MessageTotals totals = rules->totals();
    for (const int32_t id : message.ruleIds) {
      if (const auto hits = rules->hits(id)) {
        weigh(EvidenceGroup::rules, spamProbability(hits->ham, hits->spam, totals), nullptr, id);
      }
    }
  }

  std::vector<Judgement> judgements;
  for (size_t group = 0; group < kGroups; ++group) {
    auto& items = telling[group];
    if (items.empty()) continue;
    Judgement judgement{static_cast<EvidenceGroup>(group), odds[group].logarithm(), {}};
    const double sign = judgement.logOdds < 0 ? -1 : 1;
    const auto named = items.begin() + static_cast<ptrdiff_t>(std::min(items.size(), kItemsToName));
    std::partial_sort(items.begin(), named, items.end(), [sign](const Telling& a, const Telling& b) {
      return sign * a.probability > sign * b.probability;
    });
    for (auto item = items.begin(); item != named; ++item) {
      judgement.strongest.push_back(item->word ? std::string(message.words.text(*item->word))
                                               : intToString(item->rule));
    }
    judgements.push_back(std::move(judgement));
  }
  return judgements;
}

}  // namespace Quellex
