#pragma once

#include "engine/message/record/message_record.h"
#include "engine/rules/learnt_message.h"

namespace Quellex {

// What the learning stores want to know of a message, but for the rules that hit. Scoring
// and training use the same. Header fields that this system wrote are left out, and without
// `easyFields` the names and labels of all fields: those are easy to copy from other mail.
LearntMessage learnableContent(const MessageRecord& record, bool easyFields = true);

// The same for texts that differ only in white space and letter case: the MD5 of the first
// 5,000 bytes of what a reader sees.
std::string fingerprintOf(const MessageRecord& record);

}  // namespace Quellex
