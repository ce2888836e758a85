#pragma once

#include <string_view>

#include "engine/base/text.h"

namespace Quellex {

// The C library's converter reads damaged UTF-7 differently when it comes in pieces.
inline bool isUtf7(std::string_view message) {
  return findNoCase(message, "utf-7") != message.npos || findNoCase(message, "utf7") != message.npos;
}

}  // namespace Quellex
