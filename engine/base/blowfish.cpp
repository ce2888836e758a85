#include "engine/base/blowfish.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Quellex {
namespace {

struct Block {
  std::uint32_t left;
  std::uint32_t right;
};

// Blocks that are worked on together: each waits for its own table look-ups only, so
// several side by side keep the processor busy.
constexpr std::size_t lanes = 4;

template <typename Subkeys>
inline std::uint32_t substitute(const Subkeys& keys, std::uint32_t x) {
  return ((keys.s[0][x >> 24] + keys.s[1][x >> 16 & 0xFF]) ^ keys.s[2][x >> 8 & 0xFF]) + keys.s[3][x & 0xFF];
}

// Deciphering is enciphering with the P-array read backwards. Two rounds a turn save
// the exchange of the halves.
template <bool Encrypt, std::size_t Count, typename Subkeys>
inline void cipherBlocks(const Subkeys& keys, Block* blocks) {
  const auto p = [&keys](std::size_t i) { return keys.p[Encrypt ? i : 17 - i]; };
  for (std::size_t round = 0; round < 16; round += 2) {
    for (std::size_t i = 0; i < Count; i++) {
      blocks[i].left ^= p(round);
      blocks[i].right ^= substitute(keys, blocks[i].left);
    }
    for (std::size_t i = 0; i < Count; i++) {
      blocks[i].right ^= p(round + 1);
      blocks[i].left ^= substitute(keys, blocks[i].right);
    }
  }
  for (std::size_t i = 0; i < Count; i++) {
    blocks[i] = {blocks[i].right ^ p(17), blocks[i].left ^ p(16)};
  }
}

template <bool BigEndian>
std::uint32_t inByteOrder(std::uint32_t word) {
  constexpr bool swapped = BigEndian == (std::endian::native == std::endian::little);
  return swapped ? __builtin_bswap32(word) : word;
}

template <bool Encrypt, bool BigEndian, std::size_t Count, typename Subkeys>
inline void cipherBytes(const Subkeys& keys, unsigned char* bytes) {
  Block blocks[Count];
  std::memcpy(blocks, bytes, sizeof blocks);
  for (Block& block : blocks) {
    block = {inByteOrder<BigEndian>(block.left), inByteOrder<BigEndian>(block.right)};
  }
  cipherBlocks<Encrypt, Count>(keys, blocks);
  for (Block& block : blocks) {
    block = {inByteOrder<BigEndian>(block.left), inByteOrder<BigEndian>(block.right)};
  }
  std::memcpy(bytes, blocks, sizeof blocks);
}

template <bool Encrypt, bool BigEndian, typename Subkeys>
void cipherBuffer(const Subkeys& keys, void* buffer, std::size_t length) {
  auto* at = static_cast<unsigned char*>(buffer);
  auto* const end = at + length;
  for (; end - at >= static_cast<std::ptrdiff_t>(sizeof(Block) * lanes); at += sizeof(Block) * lanes) {
    cipherBytes<Encrypt, BigEndian, lanes>(keys, at);
  }
  for (; at < end; at += sizeof(Block)) cipherBytes<Encrypt, BigEndian, 1>(keys, at);
}

void appendPadding(std::string& text, BlowfishCipher::Padding mode) {
  using Padding = BlowfishCipher::Padding;
  const std::size_t missing = BlowfishCipher::blockSize - text.size() % BlowfishCipher::blockSize;
  const bool whole = missing == BlowfishCipher::blockSize;
  switch (mode) {
    case Padding::spaces:
      if (!whole) text.append(missing, ' ');
      break;
    case Padding::zeros:
      if (!whole) text.append(missing, '\0');
      break;
    case Padding::zerosThenCount:
      text.append(missing - 1, '\0');
      text += static_cast<char>(missing);
      break;
    case Padding::counts:
      text.append(missing, static_cast<char>(missing));
      break;
    case Padding::markThenZeros:
      text += '\x80';
      text.append(missing - 1, '\0');
      break;
  }
}

// Takes off what `counts` and `zeros` put there: the last byte says how many bytes equal
// to it may go, and a zero stands for up to seven.
void stripPadding(std::string& text) {
  if (text.empty()) return;
  const char last = text.back();
  const std::size_t most = last == 0 ? 7 : last >= 1 && last <= 8 ? static_cast<std::size_t>(last) : 0;
  for (std::size_t i = 0; i < most && !text.empty() && text.back() == last; i++) text.pop_back();
}

}  // namespace

BlowfishCipher::BlowfishCipher() : keys_(initialSubkeys) {}

// A plain assignment would be left out by the compiler, since nobody reads it.
BlowfishCipher::~BlowfishCipher() { explicit_bzero(&keys_, sizeof keys_); }

void BlowfishCipher::initKey(std::string_view key) {
  keys_ = initialSubkeys;
  if (key.empty()) return;

  std::size_t next = 0;
  for (std::uint32_t& word : keys_.p) {
    std::uint32_t mask = 0;
    for (int i = 0; i < 4; i++) {
      mask = mask << 8 | static_cast<unsigned char>(key[next]);
      next = next + 1 < key.size() ? next + 1 : 0;
    }
    word ^= mask;
  }

  // Each pair of words is replaced by the last one, enciphered with the words before it.
  Block block = {0, 0};
  const auto replace = [&](auto& words) {
    for (std::size_t i = 0; i < words.size(); i += 2) {
      cipherBlocks<true, 1>(keys_, &block);
      words[i] = block.left;
      words[i + 1] = block.right;
    }
  };
  replace(keys_.p);
  for (auto& box : keys_.s) replace(box);
}

bool BlowfishCipher::encryptECB(void* buffer, std::size_t length) const {
  if (length % blockSize != 0) return false;
  bigEndian ? cipherBuffer<true, true>(keys_, buffer, length)
            : cipherBuffer<true, false>(keys_, buffer, length);
  return true;
}

bool BlowfishCipher::decryptECB(void* buffer, std::size_t length) const {
  if (length % blockSize != 0) return false;
  bigEndian ? cipherBuffer<false, true>(keys_, buffer, length)
            : cipherBuffer<false, false>(keys_, buffer, length);
  return true;
}

void BlowfishCipher::encryptString(std::string_view input, std::string_view key, std::string& output) {
  std::string text(input);
  encryptInPlace(text, key);
  output += text;
}

void BlowfishCipher::encryptInPlace(std::string& text, std::string_view key) {
  initKey(key);
  appendPadding(text, paddingMode);
  encryptECB(text.data(), text.size());
}

bool BlowfishCipher::decryptString(std::string_view input, std::string_view key, std::string& output) {
  initKey(key);
  const std::size_t whole = input.size() - input.size() % blockSize;
  const std::size_t start = output.size();
  output += input.substr(0, whole);
  decryptECB(output.data() + start, whole);
  if (whole != input.size()) return false;
  if (whole > 0) stripPadding(output);  // a block at most, so never what was there before
  return true;
}

bool BlowfishCipher::decryptInPlace(std::string& text, std::string_view key) {
  initKey(key);
  if (!decryptECB(text.data(), text.size())) return false;
  stripPadding(text);
  return true;
}

}  // namespace Quellex
