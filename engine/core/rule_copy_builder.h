#pragma once

#include <memory>

#include "engine/message/checks/engine_services.h"
#include "engine/update/rule_files.h"

namespace Quellex {

// The contents of rule files 1, 2, 14, 17 and 18 as they were last read whole and found good; each
// has at least its full file. They are kept, so that a copy can be made from them when the
// files on disk are no good.
struct RuleTexts {
  std::shared_ptr<const RuleSetContent> rules;  // null before the first good file
  std::shared_ptr<const RuleSetContent> urls;
  std::shared_ptr<const RuleSetContent> languages;
  std::shared_ptr<const RuleSetContent> hosters;
  std::shared_ptr<const RuleSetContent> phrases;
};

// Fills a rule set from the rule definitions, one a line, and the changes to them.
void buildRuleSet(const RuleSetContent& content, int pcreMatchLimit, QXRuleSet& set);

// Expressions for all links that rule file 2 lists behind its tabs.
std::vector<QXRegex> compileUrlRegexes(const RuleSetContent& content, QXLog& log);

// Applies the weights that the options give to single rules and to classes of messages, and shares
// the rules out to those who evaluate them. The copy has its phrase engine already.
void setupMessageClasses(RuleCopy& copy, const EngineSettings& settings);

// Gives every rule the hits and the probability that the history has for it, and logs them. Scoring asks
// the history itself, which goes on learning.
void dumpRuleHitStats(QXRuleSet& set, const QXRuleHistory& history, const EngineSettings& settings,
                      QXLog& log);

}  // namespace Quellex
