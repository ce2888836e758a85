#pragma once

#include "engine/message/checks/hearing.h"

namespace Quellex {

// Block lists, SPF and DKIM. They are one row of the table, for they share one wait: their first questions
// leave together, and what is answered by the deadline counts.
void runNetworkChecks(Hearing& hearing);

}  // namespace Quellex
