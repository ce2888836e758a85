#pragma once

#include "engine/message/checks/hearing.h"

namespace Quellex {

// The message is written in none of the languages of `home_language_list`.
void checkLanguage(Hearing& hearing);

}  // namespace Quellex
