#include "engine/base/base_encoding.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace Quellex {
namespace {

constexpr std::string_view base64Alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view base32Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

constexpr std::uint8_t noDigit = 0xFF;

constexpr std::array<std::uint8_t, 256> base64Digits = [] {
  std::array<std::uint8_t, 256> digits;
  digits.fill(noDigit);
  for (std::size_t i = 0; i < base64Alphabet.size(); i++) {
    digits[static_cast<std::uint8_t>(base64Alphabet[i])] = static_cast<std::uint8_t>(i);
  }
  return digits;
}();

// Writes groups of `GroupBytes` bytes as groups of digits of `DigitBits` bits. The last
// group is filled up with "=".
template <int GroupBytes, int DigitBits>
std::string encode(std::string_view bytes, std::string_view alphabet) {
  constexpr int groupBits = GroupBytes * 8;
  constexpr int groupDigits = groupBits / DigitBits;
  std::string text;
  text.reserve((bytes.size() + GroupBytes - 1) / GroupBytes * groupDigits);
  for (std::size_t at = 0; at < bytes.size(); at += GroupBytes) {
    const int count = static_cast<int>(std::min<std::size_t>(bytes.size() - at, GroupBytes));
    std::uint64_t group = 0;
    for (int i = 0; i < GroupBytes; i++) {
      group = group << 8 | (i < count ? static_cast<std::uint8_t>(bytes[at + i]) : 0);
    }
    const int digits = (count * 8 + DigitBits - 1) / DigitBits;
    for (int i = 0; i < groupDigits; i++) {
      const std::uint64_t digit = group >> (groupBits - DigitBits * (i + 1)) & (alphabet.size() - 1);
      text += i < digits ? alphabet[digit] : '=';
    }
  }
  return text;
}

}  // namespace

std::string base64Encode(std::string_view bytes) { return encode<3, 6>(bytes, base64Alphabet); }

std::string base32Encode(std::string_view bytes) { return encode<5, 5>(bytes, base32Alphabet); }

std::string base64Decode(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3 + 3);
  int position = 0;  // in the group of four
  std::uint8_t previous = 0;
  for (const char c : text) {
    const std::uint8_t digit = base64Digits[static_cast<std::uint8_t>(c)];
    if (digit == noDigit && c != '=') continue;
    if (position > 0 && c != '=') {
      // The digits before this one left 6, 4 or 2 of their bits for the next byte.
      const int taken = 2 * position;
      bytes += static_cast<char>(previous << taken | digit >> (6 - taken));
    }
    previous = digit;
    position = (position + 1) % 4;
  }
  return bytes;
}

}  // namespace Quellex
