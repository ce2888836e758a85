#pragma once

#include "engine/message/checks/hearing.h"

// The checks by the rule files.
namespace Quellex {

void checkRules(Hearing& hearing);
// The links that rule file 2 lists.
void checkListedLinks(Hearing& hearing);

}  // namespace Quellex
