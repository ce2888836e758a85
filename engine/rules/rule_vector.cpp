#include "engine/rules/rule_vector.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"

namespace Quellex {
namespace {

std::vector<int32_t> askedRules(const QXRule& rule) {
  std::vector<int32_t> ids = rule.formula.ruleIds();
  ids.insert(ids.end(), rule.countedRules.begin(), rule.countedRules.end());
  return ids;
}

}  // namespace

void QXRuleVector::addRule(std::string_view line, int engineVersion, int pcreMatchLimit) {
  auto rule = QXRule::parse(line, pcreMatchLimit);
  if (!rule || !rule->isForEngine(engineVersion)) return;
  if (!rule->valid) problems_.push_back("Rule " + intToString(rule->id) + ": " + rule->problem);

  const auto [place, isNew] = byId_.try_emplace(rule->id, rules_.size());
  if (isNew) {
    rule->position = rules_.size();
    rules_.push_back(std::move(rule));
  } else {
    rule->position = place->second;
    rules_[place->second] = std::move(rule);
  }
}

void QXRuleVector::removeRule(std::string_view line) {
  const auto found = byId_.find(leadingInt(line));
  if (found == byId_.end()) return;
  rules_.erase(rules_.begin() + static_cast<ptrdiff_t>(found->second));
  number();
}

void QXRuleVector::clear() {
  rules_.clear();
  byId_.clear();
  problems_.clear();
  filter_ = {};
  matcher_ = {};
}

void QXRuleVector::reorder(bool fraudRulesOnly) {
  std::vector<std::unique_ptr<QXRule>> ordered;
  ordered.reserve(rules_.size());
  struct Waiting {
    std::unique_ptr<QXRule> rule;
    std::vector<int32_t> needed;  // rules that have to stand in front of it, the next one at the end
  };
  // Each rule here waits for the one behind it. All rules of a file may stand in one such row, which is too
  // long for a recursion.
  std::vector<Waiting> waiting;
  const auto begin = [&](size_t position) {
    if (!rules_[position]) return;
    auto rule = std::move(rules_[position]);
    std::vector<int32_t> needed = askedRules(*rule);
    std::ranges::reverse(needed);
    waiting.push_back({std::move(rule), std::move(needed)});
  };
  // A rule follows the rules that it asks for. Where rules ask for each other in a ring,
  // the first of them comes first and doesn't see the others.
  for (size_t i = 0; i < rules_.size(); ++i) {
    for (begin(i); !waiting.empty();) {
      auto& [rule, needed] = waiting.back();
      if (!needed.empty()) {
        const auto found = byId_.find(needed.back());
        needed.pop_back();
        if (found != byId_.end()) begin(found->second);
        continue;
      }
      ordered.push_back(std::move(rule));
      waiting.pop_back();
    }
  }
  rules_ = std::move(ordered);
  number();
  if (fraudRulesOnly) keepFraudRules();
  filter_.build(rules_);
  rebuildWordLists();
}

void QXRuleVector::keepFraudRules() {
  std::vector<bool> isAsked(rules_.size());
  // The loop runs from the end: whoever asks for a rule stands behind it, so by the rule's turn it is known
  // whether anybody does.
  for (size_t i = rules_.size(); i-- > 0;) {
    QXRule& rule = *rules_[i];
    if (rule.category != kPhishingCategory) {
      rule.score = 0;
      rule.active = rule.active && isAsked[i];
    }
    if (!rule.active) continue;
    for (const int32_t id : askedRules(rule)) {
      if (const auto found = byId_.find(id); found != byId_.end()) isAsked[found->second] = true;
    }
  }
}

void QXRuleVector::rebuildWordLists() {
  matcher_ = {};
  for (const auto& rule : rules_) {
    const auto position = static_cast<uint32_t>(rule->position);
    if (rule->type == RuleType::editdistance) matcher_.addMisspelt(rule->word, position);
    if (rule->type == RuleType::fuzzyalt) matcher_.addLookAlike(rule->word, position);
  }
}

void QXRuleVector::number() {
  byId_.clear();
  for (size_t i = 0; i < rules_.size(); ++i) {
    rules_[i]->position = i;
    byId_[rules_[i]->id] = i;
  }
}

const QXRule* QXRuleVector::find(int32_t id) const {
  const auto found = byId_.find(id);
  return found == byId_.end() ? nullptr : rules_[found->second].get();
}

std::vector<std::string> QXRuleVector::takeProblems() { return std::exchange(problems_, {}); }

}  // namespace Quellex
