#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/rules/rule_history.h"
#include "engine/rules/word_history.h"

namespace Quellex {

// Items that say much the same are judged together, so that a long text can't drown the little
// that stands in the header.
enum class EvidenceGroup : uint8_t { text, pairs, links, header, form, build, relays, rules };

struct Judgement {
  EvidenceGroup group;
  double logOdds;                      // above 0 for spam
  std::vector<std::string> strongest;  // what decided, for the explanation
};

// What the histories make of a message: one judgement for each group in which they know telling
// items. Without a rule history the words speak alone. The log tells every word that counts.
std::vector<Judgement> judgeByHistory(const QXWordHistory& words, const QXRuleHistory* rules,
                                      const LearntMessage& message, QXLog& log);

// How far the message repeats spam that was learnt, from 0 to 1: by its phrases and links that only spam has
// had, less those that only wanted mail has had. Without phrases it is known by its subject, too.
double likenessToSpam(const QXWordHistory& words, const LearntMessage& message);

}  // namespace Quellex
