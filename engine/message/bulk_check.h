#pragma once

#include <string>

#include "engine/message/hearing.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {

// What the rule server is told of a message: no text, but its digests, links and sending addresses.
SenderReport reportOf(std::string sender, const MessageRecord& record, const LearntMessage& learnt);

// Asks the rule server whether many got this message.
void checkBulk(Hearing& hearing);

}  // namespace Quellex
