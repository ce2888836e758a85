#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Quellex {

// The MD5 digest of RFC 1321. It finds damaged files and names texts; it is no
// protection against an attacker. md5Hex stands in
// checksummed_text.h.

using MD5Digest = std::array<std::uint8_t, 16>;

// A digest in the making. A fresh context is ready for its first md5Update.
struct MD5Context {
  std::uint64_t byteCount = 0;
  std::array<std::uint32_t, 4> state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  std::array<std::uint8_t, 64> block;  // the bytes of the last, incomplete block
};

// Makes a used context ready for another digest.
void md5Init(MD5Context& context);
void md5Update(MD5Context& context, std::string_view bytes);
// The digest of all bytes since md5Init. The context needs md5Init before it serves again.
MD5Digest md5Final(MD5Context& context);

// The digest of one text.
MD5Digest md5(std::string_view bytes);

}  // namespace Quellex
