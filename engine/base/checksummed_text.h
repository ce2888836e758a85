#pragma once

#include <string>
#include <string_view>

#include "engine/base/log.h"
#include "engine/base/site_settings.h"

// Digests as text, and the texts of the rule server that carry one: a body framed by "BEGIN" and "END" with
// its MD5 behind, every byte scrambled with one byte of the site settings.
namespace Quellex {

// MD5 as 32 lower-case hexadecimal digits.
std::string md5Hex(std::string_view bytes);
// Empty when the file can't be read whole.
std::string md5HexOfFile(const std::string& path);

// Unscrambles what is scrambled and the other way round.
inline void scrambleBytes(std::string& bytes, const SiteSettings& site) {
  for (char& byte : bytes) byte = static_cast<char>(byte ^ site.textScramble);
}

// True when the frame is whole and the digest fits the body. With `strip` the text
// is then left as the plain body; without it, exactly as it was given. When the
// check fails the text's content is of no use.
bool verifyChecksummedText(std::string& text, bool strip, QXLog& log, const SiteSettings& site);

// The stored form of a body.
std::string makeChecksummedText(std::string_view body, const SiteSettings& site);

}  // namespace Quellex
