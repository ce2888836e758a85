#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/text.h"

// Countries are ISO 3166 codes in lower case.
namespace Quellex {

class gzbf;
class QXLog;

// The country of each IPv4 address. Load it before others read it.
class QXCountryTable {
 public:
  // A gzip file of lines "first,last,CC" with the addresses as numbers; other lines are skipped. False
  // when it is damaged or holds no range.
  bool load(const std::string& path);
  // The same of a file whose bytes are at hand.
  bool loadBytes(std::string_view fileBytes);

  // Empty when no range holds the address.
  std::string findCountryForIp(uint32_t address) const;

 private:
  struct Range {
    uint32_t first;
    uint32_t last;
    std::array<char, 2> country;
  };

  bool read(gzbf& file);
  static std::optional<Range> rangeOf(std::string_view line);

  std::deque<Range> ranges_;  // by first address; a vector would need three times the room while it grows
};

// What mail from some countries gets.
class CountryOffsets {
 public:
  // Items "code" or "code:offset" with commas between them; the offset is 100 unless given.
  void setCountryOffsets(std::string_view text, QXLog& log);
  std::optional<int32_t> getCountryOffset(std::string_view country) const;

 private:
  TextMap<int32_t> offsets_;
};

// The country that the maker's lists mean by a byte of their answers; empty for none.
std::string_view countryForOctet(unsigned octet);

}  // namespace Quellex
