/*
 * Packs a time stamp and a payload into one enciphered text and unpacks it again. Writer and
 * reader start the cipher chain from the same vector, and a text passes as a token when its
 * deciphered stamp has the right version and plausible fields. The tag check builds on the reader.
 */
#include "engine/kalto/classes/bounce_token.h"

#include "engine/base/blowfish_cbc.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// Four bytes stand before the payload, the lowest bits first: the version (2 bits), second (6), hour (5),
// day of the year (9), and the years of 365 days since 1970 (10).
constexpr size_t kStamp = 4;
constexpr uint32_t kVersion = 2;
constexpr int kSecond = 2, kHour = 8, kDay = 13, kYear = 22;

}  // namespace

std::string bounce_token_write(std::string_view payload, const BlowfishCipher& key, int64_t now) {
  const int64_t days = now / 86400;
  // 20000 days, for example, are stored as year 54 and day 290, since 54 * 365 is 19710.
  const int64_t stamp =
      kVersion | now % 60 << kSecond | now / 3600 % 24 << kHour | days % 365 << kDay | days / 365 << kYear;
  std::string plain;
  for (size_t i = 0; i < kStamp; ++i) plain += static_cast<char>(stamp >> 8 * i);
  BlowfishVector start{};
  return hexFromBytes(blowfish_cbc_encrypt(plain.append(payload), key, start));
}

std::optional<std::string> bounce_token_read(std::string_view text, const BlowfishCipher& key) {
  const auto cipher = bytesFromHex(text);
  // At least one whole block of 8 bytes is needed, or the loop below would read the stamp past the
  // end.
  if (!cipher || cipher->empty() || cipher->size() % BlowfishCipher::blockSize != 0) return {};
  BlowfishVector start{};
  const std::string plain = blowfish_cbc_decrypt(*cipher, key, start);
  uint32_t stamp = 0;
  for (size_t i = 0; i < kStamp; ++i) stamp |= uint32_t{static_cast<uint8_t>(plain[i])} << 8 * i;
  if ((stamp & 3) != kVersion || (stamp >> kHour & 31) > 24 || (stamp >> kDay & 511) > 365) return {};
  return plain.substr(kStamp);
}

bool bounce_token_check(std::string_view value, const BlowfishCipher& key, std::string_view tag) {
  const auto payload = bounce_token_read(trimmed(value), key);
  // The payload still carries its padding, so only its beginning is compared; an empty tag would
  // match any payload.
  return payload && payload->starts_with(tag);
}

}  // namespace Quellex
