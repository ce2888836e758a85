#pragma once

#include <vector>

#include "engine/rules/rule_vector.h"

namespace Quellex {

// The rules of one rule copy. Each says itself who evaluates it.
class QXRuleSet {
 public:
  QXRuleVector rules;
  // Are also asked apart from the others. They point into `rules`; whoever changes that fills them again.
  std::vector<const QXRule*> smtpAuthRules;
};

}  // namespace Quellex
