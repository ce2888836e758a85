#pragma once

#include <string>
#include <vector>

#include "engine/message/checks/hearing.h"

// Who sent the message, to whom, and where it leads: what the engine knows without asking anybody.
namespace Quellex {

// Whether the message is for the user. Does nothing until he has named his addresses.
void checkRecipients(Hearing& hearing);
void checkDomainLists(Hearing& hearing);
void checkSpoofing(Hearing& hearing);
void checkReputation(Hearing& hearing);
void checkCountries(Hearing& hearing);

// For each sending host, from the table of countries.
std::vector<std::string> lookupCountries(const MessageRecord& record, const EngineServices& engine);
// Adds what the countries count more or less, now that the sender's has become known.
void takeSenderCountry(Hearing& hearing, const std::string& country);

}  // namespace Quellex
