#pragma once

#include <vector>

#include "engine/rules/rule_vector.h"

namespace Quellex {

// The rules of one rule copy, and who evaluates them. The lists point into
// `rules`; whoever changes `rules` fills them again.
class QXRuleSet {
 public:
  QXRuleVector rules;

  std::vector<const QXRule*> smtpAuthRules;
  std::vector<const QXRule*> dependentRules;  // those of directRules that ask for other rules or numbers
  std::vector<const QXRule*> kaltoRules;
  std::vector<const QXRule*> phraseRules;
  std::vector<const QXRule*> directRules;  // evaluated by the message itself, in this order
};

}  // namespace Quellex
