#pragma once

#include <string_view>

namespace Quellex {

// The number of the code page that a character set of mail is, or is a part of: 936 for "GBK" and
// "gb2312". A number stands for itself, or for the one that its names have. 0 for an unknown name.
int codePageOf(std::string_view name);

}  // namespace Quellex
