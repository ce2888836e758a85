#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/message/message_record.h"
#include "engine/rules/rule_set.h"

namespace Quellex {

// Evaluates the rules on the record and its findings. Returns those that hit, in the
// order of the set; a rule sees the hits of those before it. `mayGoOn` is asked before each
// rule and ends the run when it says no.
std::vector<const QXRule*> runRules(const QXRuleSet& set, const MessageRecord& record,
                                    const std::function<bool()>& mayGoOn);

}  // namespace Quellex
