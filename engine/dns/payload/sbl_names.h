#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/blowfish.h"

// Bytes as the labels of a name: lower-case hexadecimal, with a dot after every 60 characters.
namespace Quellex {

// `column` is how much of the first label is taken already.
std::string sblp_encode_hex(std::string_view bytes, size_t column = 0);
// Nothing when a digit or a dot is left over. No character is refused.
std::optional<std::string> sblp_decode_hex(std::string_view text);

enum sblp_name_error : int { SBLP_NAME_NO_ROOM = -1, SBLP_NAME_INVALID = -2 };

// The enciphered form: the prefix and a dash, if there is a prefix, then as much of the data as
// `room` holds together with a closing zero byte. A prefix has a dot before its last character.
// The length of the name, or an error.
int sblp_encode_cipher(std::string& name, const BlowfishCipher& key, std::string_view prefix,
                       std::string_view data, size_t room, bool salted);
// Gives the prefix and the data up to their first zero byte as one text. Its length, or an error.
int sblp_decode_cipher(std::string& text, const BlowfishCipher& key, std::string_view name);

}  // namespace Quellex
