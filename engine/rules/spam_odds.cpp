#include "engine/rules/spam_odds.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/rules/calibration.h"

namespace Quellex {
namespace {

constexpr size_t kGroups = 4;
constexpr size_t kWordsToName = 4;

WordGroup groupOf(WordPlace place) {
  switch (place) {
    case WordPlace::text:
      return WordGroup::text;
    case WordPlace::pair:
      return WordGroup::pairs;
    case WordPlace::link:
      return WordGroup::links;
    default:
      return WordGroup::header;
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

double spamProbability(const QXWordHistory::KnownWord& word, const MessageTotals& totals) {
  const double spam = static_cast<double>(word.spam) / std::max(totals.spam, 1);
  const double ham = static_cast<double>(word.ham) / std::max(totals.ham, 1);
  const double seen = word.spam + word.ham;
  if (seen == 0) return 0.5;
  const double probability =
      (calibration::kPriorStrength * 0.5 + seen * spam / (spam + ham)) / (calibration::kPriorStrength + seen);
  return std::clamp(probability, 1 - calibration::kSurest, calibration::kSurest);
}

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

std::vector<WordJudgement> judgeWords(const QXWordHistory& history, const WordSet& words) {
  struct Telling {
    double probability;
    const WordSet::Word* word;
  };
  std::array<SpamOdds, kGroups> odds;
  std::array<std::vector<Telling>, kGroups> telling;

  const auto known = history.lookUp(words);
  for (const auto& word : known.words) {
    const double probability = spamProbability(word, known.totals);
    if (std::abs(probability - 0.5) <= calibration::kLeastDeviation) continue;
    const auto group = static_cast<size_t>(groupOf(word.word->place));
    odds[group].add(probability);
    telling[group].push_back({probability, word.word});
  }

  std::vector<WordJudgement> judgements;
  for (size_t group = 0; group < kGroups; ++group) {
    auto& items = telling[group];
    if (items.empty()) continue;
    WordJudgement judgement{static_cast<WordGroup>(group), odds[group].logarithm(), {}};
    const double sign = judgement.logOdds < 0 ? -1 : 1;
    const auto named = items.begin() + static_cast<ptrdiff_t>(std::min(items.size(), kWordsToName));
    std::partial_sort(items.begin(), named, items.end(), [sign](const Telling& a, const Telling& b) {
      return sign * a.probability > sign * b.probability;
    });
    for (auto item = items.begin(); item != named; ++item) {
      judgement.strongest.emplace_back(words.text(*item->word));
    }
    judgements.push_back(std::move(judgement));
  }
  return judgements;
}

}  // namespace Quellex
