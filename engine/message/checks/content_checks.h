#pragma once

#include "engine/message/checks/hearing.h"

// The checks of how a message is built and what it says.
namespace Quellex {

// No mail program builds what can't be taken apart: who hides a text that way is marked for it.
void checkScan(Hearing& hearing);
void checkCharsets(Hearing& hearing);
void checkPhrases(Hearing& hearing);

}  // namespace Quellex
