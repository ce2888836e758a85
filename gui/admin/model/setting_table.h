#pragma once

#include <string_view>
#include <vector>

#include "gui/admin/model/setting.h"

namespace Quellex::admin {

// Every setting of the options window, in the order of loading. docs/design.md says what a new one needs.
const std::vector<Setting>& settingTable();

// By the name of its first control.
const Setting& settingOf(std::string_view control);

// The row behind the check box of a tree's row; null when that has none.
const Setting* switchOf(std::string_view node);

}  // namespace Quellex::admin
