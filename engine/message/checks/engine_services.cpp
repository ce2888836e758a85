#include "engine/message/checks/engine_services.h"

#include "engine/base/statistics.h"
#include "engine/options/settings.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/score_offsets.h"
#include "engine/rules/word_history.h"
#include "engine/sender/sender_services.h"

namespace Quellex {

bool EngineServices::ruleHistoryReady() const {
  const auto current = settings();
  const auto history = ruleHistory();
  return current->learning.enable_rule_training && history &&
         history->isTrained(current->learning.min_training);
}

bool EngineServices::wordHistoryReady() const {
  const auto current = settings();
  const auto history = wordHistory();
  return (current->learning.enable_word_training || current->rules.extended_rules2) && history &&
         history->isTrained(current->learning.min_training);
}

int32_t EngineServices::getAddressOffset(std::string_view address) const {
  const auto offsets = scoreOffsets();
  return offsets && settings()->learning.use_score_offsets ? offsets->getAddressOffset(address) : 0;
}

int32_t EngineServices::getScoreOffset(const LearntMessage& message) const {
  const auto offsets = scoreOffsets();
  return offsets && settings()->learning.use_score_offsets ? offsets->getMessageOffset(message) : 0;
}

int32_t EngineServices::lookupAddressScore(std::string_view address, int32_t score, bool mayTeach) const {
  const auto offsets = scoreOffsets();
  if (!offsets || !settings()->learning.use_score_history) return score;
  return offsets->addresses().lookup(address, score, mayTeach);
}

std::optional<double> EngineServices::computeRuleHistoryProbability(const LearntMessage& message,
                                                                    const QXRuleVector& rules,
                                                                    const TextSet& excluded) const {
  const auto history = wordHistory();
  if (!history) return {};
  ProbabilityProducts products;
  history->accumulate(products, message.words, excluded);
  for (const int32_t id : message.ruleIds) {
    if (const QXRule* rule = rules.find(id)) accumulateProbability(products, rule->probability);
  }
  return chiSquareCombine(products);
}

std::optional<double> EngineServices::computeWordProbability(const WordSet& words, bool global,
                                                             const TextSet& excluded) const {
  std::shared_ptr<const QXWordHistory> history;
  if (!global) {
    history = wordHistory();
  } else if (settings()->rules.extended_rules2) {
    history = rules()->global.words;
  }
  if (!history) return {};
  ProbabilityProducts products;
  history->accumulate(products, words, excluded, &log());
  return chiSquareCombine(products);
}

std::string EngineServices::lookupCountry(uint32_t address) const {
  const auto table = senders().countries();
  return table ? table->findCountryForIp(address) : std::string();
}

bool EngineServices::countryChecksEnabled() const {
  return !settings()->analysis.blocked_country_list.empty();
}

std::optional<int32_t> EngineServices::checkCountry(std::string_view country) const {
  return senders().policy()->countryOffsets.getCountryOffset(country);
}

}  // namespace Quellex
