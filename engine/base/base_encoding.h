#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// Base64 and Base32 of RFC 4648, with "=" fill and without line breaks.

std::string base64Encode(std::string_view bytes);
std::string base32Encode(std::string_view bytes);

// Every text decodes: characters outside the alphabet are skipped, and reading goes
// on behind a "=", so that texts written one after the other give their bytes one
// after the other. The left-over bits of an incomplete last group are dropped.
std::string base64Decode(std::string_view text);

}  // namespace Quellex
