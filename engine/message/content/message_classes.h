#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "engine/message/record/evidence.h"
#include "engine/message/record/findings.h"

namespace Quellex {

struct QXRule;

// The class that a function rule with this pattern asks for, such as "isbounce_zendo".
std::optional<MessageClass> messageClassOf(std::string_view test);
// Whether the rule asks for a class or for the points of phrases: it hits nothing without the phrase engine.
bool asksPhraseEngine(const QXRule& rule);

// What the option `content_type` says of one class.
struct ContentWeight {
  enum class Action { weigh, block, approve };
  Action action = Action::weigh;
  int32_t percent = 100;  // of its rule's points
};
using ContentWeights = std::array<ContentWeight, kMessageClasses>;
// "BOUNCE:50,BLANK:block,REPLY:approve". What can't be read, such as "auto", changes nothing.
ContentWeights parseContentTypes(std::string_view text);

// The verdict on a message of a class that is approved or, if it is of none such, blocked.
std::optional<Verdict> verdictByClass(const Findings& findings, const ContentWeights& weights);

// "CNT_BOUNCE_HARD,CNT_REPLY"
std::string categoriesOf(const Findings& findings);

}  // namespace Quellex
