#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/rules/rule_history.h"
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

// Items that say much the same are judged together, so that a long text can't drown the little
// that stands in the header.
enum class EvidenceGroup : uint8_t { text, pairs, links, header, form, relays, rules };

struct Judgement {
  EvidenceGroup group;
  double logOdds;
  std::vector<std::string> strongest;  // what decided, for the explanation
};

// What the histories make of a message: one judgement for each group in which they know telling
// items. Without a rule history the words speak alone. The log tells every word that counts.
std::vector<Judgement> judgeByHistory(const QXWordHistory& words, const QXRuleHistory* rules,
                                      const LearntMessage& message, QXLog& log);

}  // namespace Quellex
