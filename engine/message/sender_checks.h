#pragma once

#include "engine/message/hearing.h"

// The checks of who sent a message, and to whom.
namespace Quellex {

// Only for people who named their addresses.
void checkRecipients(Hearing& hearing);

}  // namespace Quellex
