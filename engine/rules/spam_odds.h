#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/rules/word_history.h"

namespace Quellex {

// Combines the spam probabilities of many items into the odds of the whole, by Fisher's
// method: how rarely would chance alone give so much evidence for spam, how rarely so much
// for ham? docs/scoring.md tells why not in its usual form.
class SpamOdds {
 public:
  void add(double probability);

  // The logarithm of the odds: above 0 for spam, 0 without any item.
  double logarithm() const;

 private:
  int32_t count_ = 0;
  double hamEvidence_ = 0;   // -ln of the product of all probabilities
  double spamEvidence_ = 0;  // -ln of the product of their complements
};

// Words that say much the same are judged together, so that a long text can't drown the
// little that stands in the header.
enum class WordGroup : uint8_t { text, pairs, links, header };

struct WordJudgement {
  WordGroup group;
  double logOdds;
  std::vector<std::string> strongest;  // the words that decided, for the explanation
};

// What a word history makes of a message's words: one judgement for each group of which it
// knows telling words.
std::vector<WordJudgement> judgeWords(const QXWordHistory& history, const WordSet& words);

}  // namespace Quellex
