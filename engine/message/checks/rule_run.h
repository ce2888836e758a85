#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "engine/message/record/message_record.h"
#include "engine/rules/rule_set.h"

namespace Quellex {

struct RuleRunOptions {
  std::function<bool()> mayGoOn;  // is asked before each rule, and ends the run when it says no
  bool runsExpressions = true;    // else their rules don't hit
  // For diagnosis; may be empty.
  std::function<void(const QXRule&, bool hit, uint32_t micros)> ran{};
  std::function<void(const QXRule&)> skipped{};  // for lack of its required words
};

// Evaluates the rules on the record and its findings. Returns those that hit, in the
// order of the set; a rule sees the hits of those before it.
std::vector<const QXRule*> runRules(const QXRuleSet& set, const MessageRecord& record,
                                    const RuleRunOptions& options);

}  // namespace Quellex
