#pragma once

#include <string>

#include "engine/message/checks/hearing.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {

// The digest of the domains to which a message links; empty without any.
std::string urlFingerprintOf(const MessageRecord& record);

// What the rule server is told of a message: no text, but its digests, links and sending addresses.
SenderReport reportOf(std::string_view sender, std::string fingerprint, std::string urlFingerprint,
                      const MessageRecord& record);

// Asks the rule server whether many got this message.
void checkBulk(Hearing& hearing);

}  // namespace Quellex
