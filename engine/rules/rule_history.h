#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>

#include "engine/rules/history.h"

namespace Quellex {

struct QXRule;

// What the rule history holds.
struct RuleCounts {
  int32_t ham = 0;  // all messages, in fifteenths
  int32_t spam = 0;
  // By rule id: ham, then spam, each by the third of the score range that a message was
  // trained with.
  std::map<int32_t, std::array<int32_t, 6>> hits;

  void add(const RuleCounts& learnt);
  void write(const TextSink& sink) const;
  bool read(std::string_view text);
};

// How often each rule hit in ham and in spam.
class QXRuleHistory : public StoredHistory<RuleCounts> {
 public:
  // Three ham counts, three spam counts (as in RuleCounts), all spam, all ham.
  using Counters = std::array<int32_t, 8>;

  explicit QXRuleHistory(QXLog& log) : StoredHistory(log, "qxrh.bin.full") {}

  bool train(const LearntMessage& message, MessageKind kind, int weight, int score) override;

  // Nothing for a rule that never hit a trained message.
  std::optional<Counters> find(int32_t ruleId) const;

  // Whole messages in which the rule hit; nothing as above.
  std::optional<MessageTotals> hits(int32_t ruleId) const;

  // Stores the hits and the probability that follows from them in the rule.
  static double updateRuleHitProbability(QXRule& rule, int hamHits, int spamHits, int totalHam,
                                         int totalSpam);
};

}  // namespace Quellex
