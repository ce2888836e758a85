#pragma once

#include <string>
#include <string_view>

#include "engine/zendo/zendo.h"

namespace Quellex {

// Judges groups of digits that look like a telephone number. True with its
// digits, behind an x when they start with a country's calling code; false for
// dates, amounts and other sequences.
bool zendo_recognise_phone(std::string_view candidate, std::string& number, zendo_phone_info& info);

}  // namespace Quellex
