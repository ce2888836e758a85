#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/rules/history.h"
#include "engine/rules/named_counts.h"

namespace Quellex {

struct QXRule;

// How often each rule hit in ham and in spam. The columns of its content are ham, then spam, each
// by the third of the score range that a message was trained with. Wanted mail that is no conversation
// also counts in rows of its sort.
class QXRuleHistory : public StoredHistory<NamedCounts<6>> {
 public:
  // Three ham counts, three spam counts, all spam, all ham; in fifteenths of a message.
  using Counters = std::array<int32_t, 8>;

  explicit QXRuleHistory(QXLog& log) : StoredHistory(log, "qxrh.bin.full") {}

  bool train(const LearntMessage& message, MessageKind kind, int weight, int score) override;
  MessageTotals totals() const override;

  // The counters of a rule; nothing when it never hit a trained message.
  std::optional<Counters> find(int32_t ruleId) const;

  // How many trained messages of each kind the rule hit; nothing when it hit none.
  std::optional<MessageTotals> hits(int32_t ruleId) const;

  struct Lookup {
    Tally all;                // how many messages were learnt
    std::vector<Tally> hits;  // in how many of them each of the message's rules hit, in their order
  };
  // Looks up all rules of a message at one moment, so that no lesson comes in between.
  Lookup lookUp(const LearntMessage& message) const;

  // Stores the hits and the probability that follows from them in the rule.
  static void updateRuleHitProbability(QXRule& rule, int hamHits, int spamHits, int totalHam, int totalSpam);
};

}  // namespace Quellex
