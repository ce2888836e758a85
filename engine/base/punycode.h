#pragma once

#include <cstddef>
#include <string_view>

namespace Quellex {

// RFC 3492: the letters of a label of a host name as DNS has them. The length given is the room, the one
// returned what was written. 0; 1 bad input, 2 too long, 3 overflow.
int encodePunycode(const char32_t* text, size_t count, char* output, size_t& length);
int decodePunycode(std::string_view text, char32_t* output, size_t& count);

}  // namespace Quellex
