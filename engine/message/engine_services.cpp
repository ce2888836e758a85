/*
 * Answers whether the learned histories can be used and what they change in a score, by joining
 * the options in force with the data at hand. Each method holds shared pointers while it works, so
 * a reload meanwhile can't take the data away.
 */
#include "engine/message/engine_services.h"

#include "engine/options/settings.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/score_offsets.h"
#include "engine/rules/word_history.h"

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
  // Either option is enough, but the history must also exist and have had its minimum of training.
  return (current->learning.enable_word_training || current->rules.extended_rules2) && history &&
         history->isTrained(current->learning.min_training);
}

int32_t EngineServices::getAddressOffset(std::string_view address) const {
  const auto offsets = scoreOffsets();
  return offsets && settings()->learning.use_score_offsets ? offsets->getAddressOffset(address) : 0;
}

int32_t EngineServices::getScoreOffset(std::string_view fingerprint) const {
  const auto offsets = scoreOffsets();
  return offsets && settings()->learning.use_score_offsets ? offsets->getMessageOffset(fingerprint) : 0;
}

// Without a history the given score comes back unchanged, where the two offsets fall back to 0.
int32_t EngineServices::lookupAddressScore(std::string_view address, int32_t score) const {
  const auto offsets = scoreOffsets();
  return offsets && settings()->learning.use_score_history ? offsets->addresses().lookup(address, score)
                                                           : score;
}

}  // namespace Quellex
