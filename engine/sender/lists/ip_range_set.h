#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string_view>

namespace Quellex {

// IPv4 addresses as numbers, first octet highest. Both ends belong to the range.
struct IpRange {
  uint32_t start;
  uint32_t end;
  int8_t code;

  bool contains(uint32_t address) const { return start <= address && address <= end; }
};

// "192.0.2.5", "192.0.2.0/24" or "192.0.2.5-192.0.2.9"; the lengths 0 and 32 mean the one address,
// and those beyond nothing.
std::optional<IpRange> parseRange(std::string_view text);

struct IpRangeOrder {
  bool operator()(const IpRange& a, const IpRange& b) const {
    return a.start != b.start ? a.start < b.start : a.end < b.end;
  }
};
using IpRanges = std::set<IpRange, IpRangeOrder>;

// The range that holds the address; the set's end when there is none. Ranges must not
// overlap, else only the two nearest ones are looked at.
IpRanges::const_iterator findRangeContaining(const IpRanges& ranges, uint32_t address);

// Takes these addresses out of the ranges; what is left of those keeps its code.
void takeOut(IpRanges& ranges, uint32_t start, uint32_t end);
// Puts the range over whatever held its addresses.
void paint(IpRanges& ranges, IpRange range);

inline bool isNarrow(uint32_t start, uint32_t end) { return end - start < 256; }

// IPv4 ranges with a code each. Ranges of up to 256 addresses are exceptions from the
// wide ones around them. Nothing locks here: fill it before others read it.
class QXIpRangeSet {
 public:
  void clear();

  // A narrow range takes its addresses from those that were there and joins
  // overlapping ones of the same code. A wide range that starts inside another one
  // only changes that one's code. Expects start <= end.
  void addRange(uint32_t start, uint32_t end, int8_t code);
  void removeRange(uint32_t start, uint32_t end);

  std::optional<int> lookup(uint32_t address) const;

 private:
  IpRanges narrow_;
  IpRanges wide_;
};

}  // namespace Quellex
