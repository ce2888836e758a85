#pragma once

#include <array>
#include <memory>
#include <optional>

#include "engine/rules/history.h"

namespace Quellex {

class QXRule;

// How often each rule hit in ham and in spam.
class QXRuleHistory : public QXHistory {
 public:
  // Three ham counts, three spam counts (by the third of the score range that the
  // message was trained with), all spam, all ham; in fifteenths of a message.
  using Counters = std::array<int32_t, 8>;

  explicit QXRuleHistory(QXLog& log);
  ~QXRuleHistory() override;

  bool init(const std::filesystem::path& directory, const std::filesystem::path& temporaryDirectory) override;
  bool train(const LearntMessage& message, MessageKind kind, int weight, int score) override;
  bool reload() override;
  bool save() override;
  void keepUp() override;
  void setMultiplier(int messages) override;
  bool isTrained(int minTraining) const override;
  MessageTotals totals() const override;

  // Nothing for a rule that never hit a trained message.
  std::optional<Counters> find(int32_t ruleId) const;

  // The probability that a message with this rule is spam; nothing as above.
  std::optional<double> probability(int32_t ruleId) const;

  static double updateRuleHitProbability(QXRule& rule, int hamHits, int spamHits, int totalHam,
                                         int totalSpam);

 private:
  class Body;
  std::unique_ptr<Body> body_;
};

}  // namespace Quellex
