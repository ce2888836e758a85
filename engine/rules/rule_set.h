#pragma once

#include <vector>

#include "engine/rules/rule_vector.h"

namespace Quellex {

// The rules of one rule copy. Each says itself who evaluates it.
class QXRuleSet {
 public:
  QXRuleVector rules;
  // The rules that tell of a login, by which a check knows that the sender logged in. They point into
  // `rules`: whoever changes that fills this list again.
  std::vector<const QXRule*> smtpAuthRules;
};

}  // namespace Quellex
