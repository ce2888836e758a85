#include "engine/dns/payload/sbl_names.h"

#include <algorithm>
#include <random>

#include "engine/base/blowfish_cbc.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t kLabelSize = 60;

int digitValue(char c) {
  if (isDigit(c)) return c - '0';
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : c - 'A' + 10;
}

// Its halves are each other's complement, which tells the reader that the key was right.
char saltByte(unsigned salt) { return static_cast<char>((15 - salt) << 4 | salt); }

}  // namespace

std::string sblp_encode_hex(std::string_view bytes, size_t column) {
  std::string text;
  for (const char digit : hexFromBytes(bytes)) {
    if (column >= kLabelSize) {
      text += '.';
      column = 0;
    }
    text += digit;
    ++column;
  }
  return text;
}

std::optional<std::string> sblp_decode_hex(std::string_view text) {
  std::string bytes;
  while (!text.empty()) {
    int byte = 0;
    for (int half = 0; half < 2; ++half) {
      if (text.starts_with('.')) text.remove_prefix(1);
      if (text.empty()) return std::nullopt;
      byte = byte * 16 + digitValue(text[0]);
      text.remove_prefix(1);
    }
    bytes += static_cast<char>(byte);
  }
  return bytes;
}

int sblp_encode_cipher(std::string& name, const BlowfishCipher& key, std::string_view prefix,
                       std::string_view data, size_t room, bool salted) {
  if (room <= prefix.size() + 2 + 17) return SBLP_NAME_NO_ROOM;
  size_t column = 0;
  if (!prefix.empty()) {
    const size_t dot = prefix.substr(0, prefix.size() - 1).rfind('.');
    if (dot == std::string_view::npos) return SBLP_NAME_INVALID;
    column = prefix.size() - dot;
  }

  const size_t digits = room - prefix.size() - 2;
  const size_t wholeBlocks = digits / 2 / 8 * 8;
  const size_t plainSize = (wholeBlocks - std::min(wholeBlocks, (column + digits) / 64 + 1)) / 8 * 8;
  if (plainSize == 0) return SBLP_NAME_NO_ROOM;

  std::string plain(1, saltByte(salted ? std::random_device()() & 15 : 0));
  plain += data.substr(0, plainSize - 1);
  BlowfishVector vector = {};
  name = prefix;
  if (!prefix.empty()) name += '-';
  name += sblp_encode_hex(blowfish_cbc_encrypt(plain, key, vector), column);
  return name.size() < room ? static_cast<int>(name.size()) : SBLP_NAME_NO_ROOM;
}

int sblp_decode_cipher(std::string& text, const BlowfishCipher& key, std::string_view name) {
  const size_t dash = name.rfind('-');
  const bool hasPrefix = dash != std::string_view::npos;
  const std::string_view digits = hasPrefix ? name.substr(dash + 1) : name;
  if (dash == 0 || digits.size() < 16) return SBLP_NAME_INVALID;
  const auto cipher = sblp_decode_hex(digits);
  if (!cipher || cipher->size() % BlowfishCipher::blockSize != 0) return SBLP_NAME_INVALID;

  BlowfishVector vector = {};
  const std::string plain = blowfish_cbc_decrypt(*cipher, key, vector);
  if (plain[0] != saltByte(plain[0] & 15)) return SBLP_NAME_INVALID;
  text = std::string(name.substr(0, hasPrefix ? dash : 0)) + (plain.c_str() + 1);
  return static_cast<int>(text.size());
}

}  // namespace Quellex
