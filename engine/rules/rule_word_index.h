#pragma once

#include <cstdint>
#include <set>
#include <string_view>

#include "engine/rules/rule_vector.h"

namespace Quellex {

// Tells by their ids which rules a text concerns: the word filter of a rule vector for those
// who don't run the rules themselves. Knows only valid rules that the message evaluates. Any
// thread may ask; an index that was never built knows no rules.
class QXRuleWordIndex {
 public:
  // The vector must be in order, and outlive the index at its place.
  void build(const QXRuleVector* rules) { rules_ = rules; }

  // Adds the rules for this section ("body" or the name of a header field) that need words
  // and find them in the text.
  void matchText(std::set<int32_t>& hits, std::string_view section, std::string_view text) const;

  // Adds the body rules that must be evaluated: those that need no words and those that find
  // theirs. `seen` holds the words of the body's earlier parts and receives those of this text.
  void selectRules(std::set<int32_t>& selected, std::string_view text, RuleWordFilter::Seen& seen) const;

 private:
  const QXRuleVector* rules_ = nullptr;
};

}  // namespace Quellex
