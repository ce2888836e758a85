#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// Numbers of fixed width in byte strings. Messages and the cache file put the highest byte first,
// the tunnel the lowest.
namespace Quellex {

// Reads from the front. A read past the end gives zero or nothing, and so does every later one:
// ask ok() once, behind the last.
class dns_bytes {
 public:
  explicit dns_bytes(std::string_view bytes) : rest_(bytes) {}

  bool ok() const { return ok_; }
  bool usedUp() const { return ok_ && rest_.empty(); }
  std::string_view rest() const { return rest_; }
  void fail() {
    ok_ = false;
    rest_ = {};
  }

  std::string_view take(size_t count) {
    if (count > rest_.size()) fail();
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
  }
  uint8_t u8() { return static_cast<uint8_t>(highFirst(1)); }
  uint16_t u16() { return static_cast<uint16_t>(highFirst(2)); }
  uint32_t u32() { return highFirst(4); }
  uint32_t u32LowFirst() { return __builtin_bswap32(u32()); }
  // A length byte and as many bytes.
  std::string_view counted() { return take(u8()); }

 private:
  uint32_t highFirst(size_t width) {
    uint32_t number = 0;
    for (const char byte : take(width)) number = number << 8 | static_cast<uint8_t>(byte);
    return number;
  }

  std::string_view rest_;
  bool ok_ = true;
};

// They append.
inline void dns_write_u16(std::string& out, size_t number) {
  out += static_cast<char>(number >> 8);
  out += static_cast<char>(number);
}
inline void dns_write_u32(std::string& out, size_t number) {
  dns_write_u16(out, number >> 16);
  dns_write_u16(out, number);
}
inline void dns_write_u32_low_first(std::string& out, size_t number) {
  dns_write_u32(out, __builtin_bswap32(static_cast<uint32_t>(number)));
}
// Their number in that form, then the bytes.
inline void dns_write_sized(std::string& out, std::string_view bytes) {
  dns_write_u32_low_first(out, bytes.size());
  out += bytes;
}

inline uint16_t dns_read_u16(std::string_view bytes) { return dns_bytes(bytes).u16(); }
inline uint32_t dns_read_u32(std::string_view bytes) { return dns_bytes(bytes).u32(); }

}  // namespace Quellex
