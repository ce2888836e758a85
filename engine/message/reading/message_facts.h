#pragma once

#include <optional>
#include <string_view>

#include "engine/message/record/message_record.h"

namespace Quellex {

// What fieldrange and function rules may ask about a message, by name; docs/rules.md lists
// them. Nothing for a name that doesn't exist, and for a trait that the message lacks.
std::optional<double> messageNumber(const MessageRecord& record, std::string_view name);
std::optional<bool> messageTest(const MessageRecord& record, std::string_view name);

}  // namespace Quellex
