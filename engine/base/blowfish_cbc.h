#pragma once

#include <array>
#include <string>
#include <string_view>

#include "engine/base/blowfish.h"

// Blowfish as the kits use it: the published byte order, and blocks chained (CBC). Any number of
// threads may share a key.
namespace Quellex {

// The start of a chain. Each call leaves its last cipher block in it, so the next goes on from there.
using BlowfishVector = std::array<char, BlowfishCipher::blockSize>;

BlowfishCipher blowfish_set_key(std::string_view key);

// The last block is filled up with zero bytes.
std::string blowfish_cbc_encrypt(std::string_view plain, const BlowfishCipher& key, BlowfishVector& vector);
// Gives the whole blocks, with their filling.
std::string blowfish_cbc_decrypt(std::string_view cipher, const BlowfishCipher& key, BlowfishVector& vector);

}  // namespace Quellex
