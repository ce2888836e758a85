#pragma once

#include <string>
#include <string_view>

#include "engine/base/text.h"

namespace Quellex {

// The C library's converter reads damaged UTF-7 differently when it comes in pieces. It knows that name
// also with stray bytes between its letters.
inline bool isUtf7(std::string_view message) {
  std::string letters(message);
  std::erase_if(letters, [](char c) { return !isDigit(c) && (lowerCase(c) < 'a' || lowerCase(c) > 'z'); });
  return findNoCase(letters, "utf7") != letters.npos;
}

}  // namespace Quellex
