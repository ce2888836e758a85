#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace Quellex {

// Bytes to look for in a text that has few of them: control characters, and those above 127.
class ByteStops {
 public:
  template <class Bytes>
  constexpr ByteStops& add(const Bytes& bytes) {
    for (const auto byte : bytes) isStop_[static_cast<uint8_t>(byte)] = true;
    return *this;
  }

  constexpr ByteStops& addRange(uint8_t first, uint8_t last) {
    for (int byte = first; byte <= last; ++byte) isStop_[static_cast<size_t>(byte)] = true;
    return *this;
  }

  // How much of the text comes before the first of them. Most text is ASCII, and passes eight bytes at a
  // time.
  size_t lengthBefore(std::string_view text) const {
    constexpr uint64_t kOnes = 0x0101010101010101u, kHighs = 0x8080808080808080u;
    size_t i = 0;
    while (i < text.size()) {
      uint64_t word = kHighs;
      size_t length = std::min(sizeof word, text.size() - i);
      if (length == sizeof word) {
        memcpy(&word, text.data() + i, length);
        // The lowest bit that is set here lies in the first byte that is a control character, or above 126.
        const uint64_t odd = (word | (word - kOnes * ' ') | (word + kOnes)) & kHighs;
        if (std::endian::native == std::endian::little && !(word & kHighs)) {
          i += static_cast<size_t>(std::countr_zero(odd)) / 8;
          if (odd == 0) continue;
          length = 1;
        }
      }
      for (const size_t end = i + length; i < end; ++i)
        if (isStop_[static_cast<uint8_t>(text[i])]) return i;
    }
    return i;
  }

 private:
  std::array<bool, 256> isStop_{};
};

}  // namespace Quellex
