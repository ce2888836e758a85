/*
 * Makes MD5 digests as hexadecimal text, and builds and checks scrambled texts that carry one.
 * Scrambling is an exclusive or with one byte, so a second pass undoes the first. The check works
 * in the caller's string, which is why it has to scramble again wherever the text must come back
 * unchanged.
 */
#include "engine/base/checksummed_text.h"

#include <array>

#include "engine/base/files.h"
#include "engine/base/md5.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kBegin = "BEGIN\r\n";
constexpr std::string_view kEnd = "END\r\n";

std::string hexOf(const MD5Digest& digest) {
  return hexFromBytes({reinterpret_cast<const char*>(digest.data()), digest.size()});
}

}  // namespace

std::string md5Hex(std::string_view bytes) { return hexOf(md5(bytes)); }

std::string md5HexOfFile(const std::string& path) {
  const FileStream file = openFileShared(path, "rb");
  if (!file) return {};
  MD5Context context;
  std::array<char, 65536> block;
  while (const size_t length = std::fread(block.data(), 1, block.size(), file.get())) {
    md5Update(context, {block.data(), length});
  }
  // fread gives zero at the end and on an error alike; only ferror tells them apart.
  return std::ferror(file.get()) ? std::string() : hexOf(md5Final(context));
}

bool verifyChecksummedText(std::string& text, bool strip, QXLog& log, const SiteSettings& site) {
  scrambleBytes(text, site);
  const size_t end = text.rfind(kEnd);
  if (!text.starts_with(kBegin) || end == std::string::npos || end < kBegin.size()) {
    if (!strip) scrambleBytes(text, site);
    return false;
  }

  const std::string_view plain = text;
  // A copy, because the text it comes from is changed before the comparison.
  const std::string stored(trimmed(plain.substr(end + kEnd.size())));
  const std::string computed = md5Hex(plain.substr(kBegin.size(), end - kBegin.size()));
  debugLog(log, 6, "checksum: %s:: newsum: %s::\n", stored.c_str(), computed.c_str());

  if (strip) {
    // The back goes first, as erasing the front would shift the position in `end`.
    text.erase(end);
    text.erase(0, kBegin.size());
  } else {
    scrambleBytes(text, site);
  }
  return stored == computed;
}

std::string makeChecksummedText(std::string_view body, const SiteSettings& site) {
  std::string text;
  // The 34 are the digest's 32 digits and a line end.
  text.reserve(kBegin.size() + body.size() + kEnd.size() + 34);
  text.append(kBegin).append(body).append(kEnd).append(md5Hex(body)).append("\r\n");
  scrambleBytes(text, site);
  return text;
}

}  // namespace Quellex
