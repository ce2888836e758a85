#pragma once

#include "engine/message/checks/hearing.h"

namespace Quellex {

// Runs every check for which there is time. A new check is a function in the file of its family
// and a row in the table of checks.cpp.
void runChecks(Hearing& hearing);

}  // namespace Quellex
