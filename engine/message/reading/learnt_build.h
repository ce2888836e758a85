#pragma once

#include "engine/message/record/message_record.h"
#include "engine/rules/word_set.h"

namespace Quellex {

// Adds how the message is built, whatever it says: its traits, the kinds of its parts and tags and,
// with `easyFields`, the handwriting of the program that wrote its header.
void addBuild(WordSet& words, const MessageRecord& record, bool easyFields);

}  // namespace Quellex
