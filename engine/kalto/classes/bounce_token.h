// A mark that a sender puts into outgoing mail, to know a bounce of it from a forged one: the time and a
// payload, enciphered, in hexadecimal digits.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/blowfish.h"

namespace Quellex {

// `now` in seconds since 1970.
std::string bounce_token_write(std::string_view payload, const BlowfishCipher& key, int64_t now);
// The payload with its padding; nothing when the text is no token under this key.
std::optional<std::string> bounce_token_read(std::string_view text, const BlowfishCipher& key);
// Whether a field's value is a token whose payload begins with the tag.
bool bounce_token_check(std::string_view value, const BlowfishCipher& key, std::string_view tag);

}  // namespace Quellex
