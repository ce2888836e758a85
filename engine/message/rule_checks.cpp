#include "engine/message/rule_checks.h"

#include "engine/base/text.h"
#include "engine/message/learnt_checks.h"
#include "engine/message/rule_run.h"
#include "engine/options/settings.h"

namespace Quellex {

void checkRules(Hearing& hearing) {
  if (!hearing.settings.rules.enable_rules) return;
  const double guesses = 1 - surenessOf(hearing);
  for (const QXRule* rule :
       runRules(hearing.rules.ruleSet, hearing.record, [&] { return !hearing.time.isSpent(); })) {
    hearing.learnt.ruleIds.push_back(rule->id);
    hearing.phishing |= rule->category == kPhishingCategory;
    const int32_t points = wholePoints(rule->isGuess ? rule->score * guesses : rule->score);
    if (points != 0) hearing.add("rule", intToString(rule->id), points, rule->explanation);
  }
}

}  // namespace Quellex
