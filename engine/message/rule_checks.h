#pragma once

#include "engine/message/hearing.h"

// The checks by the rule files.
namespace Quellex {

void checkRules(Hearing& hearing);

}  // namespace Quellex
