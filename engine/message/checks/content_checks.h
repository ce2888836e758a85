#pragma once

#include "engine/message/checks/hearing.h"

// The checks of how a message is built and what it says.
namespace Quellex {

// Marks a message that can't be taken apart: no mail program writes such, but who hides a text may.
void checkScan(Hearing& hearing);
void checkCharsets(Hearing& hearing);
void checkPhrases(Hearing& hearing);

}  // namespace Quellex
