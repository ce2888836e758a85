#pragma once

#include <string_view>
#include <utility>

#include "engine/base/result.h"

namespace Quellex {

// Gives a text and its closing zero to a caller outside. `length` tells the room of the buffer, and
// receives what is needed. A buffer that is too small stays as it is.
inline int copyToCaller(std::string_view text, char* buffer, unsigned& length) {
  const unsigned room = std::exchange(length, static_cast<unsigned>(text.size() + 1));
  if (room < length) return QX_ERR_BUFFER_TOO_SMALL;
  if (!buffer) return QX_ERR_INVALID_VALUE;
  buffer[text.copy(buffer, text.size())] = '\0';
  return QX_OK;
}

}  // namespace Quellex
