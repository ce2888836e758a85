#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/rules/rule.h"
#include "engine/rules/word_filter.h"
#include "engine/rules/word_matcher.h"

namespace Quellex {

// The rules of one rule file set; owns them. Filled by one thread, then reordered
// once, then read by any number of threads.
class QXRuleVector {
 public:
  // Adds the rule that the line defines, in place of one with the same id. Lines
  // without a rule and rules for other engine versions add nothing. A rule that
  // can't be built stays in the vector, inactive, and is reported by `takeProblems`.
  void addRule(std::string_view line, int engineVersion, int pcreMatchLimit);

  // Removes the rule whose id the line begins with.
  void removeRule(std::string_view line);

  void clear();

  // Brings the rules into the order of evaluation (a rule stands behind the rules that it asks for) and
  // builds the word filter and matcher. With `fraudRulesOnly` the rules about phishing and those that they
  // ask for remain, the latter without points. Pointers to rules stay valid.
  void reorder(bool fraudRulesOnly);

  // In file order before `reorder`, in order of evaluation after it.
  const std::vector<std::unique_ptr<QXRule>>& all() const { return rules_; }
  size_t size() const { return rules_.size(); }
  bool empty() const { return rules_.empty(); }

  // Null when there is no such rule.
  const QXRule* find(int32_t id) const;

  // Tells which rules can't hit because their required words don't occur.
  const RuleWordFilter& wordFilter() const { return filter_; }

  // Finds the rules, by position, whose words a text holds in disguise.
  const QXWordMatcher& wordMatcher() const { return matcher_; }

  // One line for each rule that could not be built since the last call, for the log.
  std::vector<std::string> takeProblems();

 private:
  void number();
  void keepFraudRules();
  void rebuildWordLists();

  std::vector<std::unique_ptr<QXRule>> rules_;
  std::unordered_map<int32_t, size_t> byId_;  // position
  std::vector<std::string> problems_;
  RuleWordFilter filter_;
  QXWordMatcher matcher_;
};

}  // namespace Quellex
