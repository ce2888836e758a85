#pragma once

#include <string_view>

namespace Quellex {

// The converter for a charset as mail programs and browsers read it: for "gb2312" and "us-ascii" one of
// a larger set. The label may be in any letter case. Empty for one that they don't know, whose text they
// show as it is.
std::string_view zendo_shown_charset(std::string_view label);

}  // namespace Quellex
