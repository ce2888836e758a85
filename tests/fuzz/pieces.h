#pragma once

#include <string>
#include <string_view>

#include "engine/base/text.h"

namespace Quellex {

// Whether a message may read differently when it comes in pieces. The C library's converter reads damaged
// UTF-7 so, and knows that name also with stray bytes between its letters. And a text that is longer than the
// room for it may end where its piece does.
inline bool mayDifferInPieces(std::string_view message) {
  constexpr size_t kFitsEverywhere = 340;
  std::string letters(message);
  std::erase_if(letters, [](char c) { return !isDigit(c) && (lowerCase(c) < 'a' || lowerCase(c) > 'z'); });
  return message.size() > kFitsEverywhere || findNoCase(letters, "utf7") != letters.npos;
}

}  // namespace Quellex
