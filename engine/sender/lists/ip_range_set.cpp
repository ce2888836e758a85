#include "engine/sender/lists/ip_range_set.h"

#include <algorithm>

#include "engine/base/address_text.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// Gives the address's range a new code, or makes the range when there is none.
void setRange(IpRanges& ranges, IpRange range) {
  auto found = findRangeContaining(ranges, range.start);
  if (found != ranges.end()) {
    IpRange changed = {found->start, found->end, range.code};
    ranges.insert(ranges.erase(found), changed);
  } else {
    ranges.insert(range);
  }
}

// A piece left over from a narrow range. One that starts at address 0 is never kept.
void putBack(IpRanges& ranges, IpRange piece) {
  if (piece.start != 0) setRange(ranges, piece);
}

}  // namespace

void takeOut(IpRanges& ranges, uint32_t start, uint32_t end) {
  auto range = ranges.lower_bound({start, start, 0});
  if (range != ranges.begin() && (range == ranges.end() || range->start != start)) {
    auto before = std::prev(range);
    if (before->end >= start) range = before;
  }
  while (range != ranges.end() && range->start <= end) {
    IpRange cut = *range;
    range = ranges.erase(range);
    if (cut.start < start) ranges.insert({cut.start, start - 1, cut.code});
    if (cut.end > end) ranges.insert({end + 1, cut.end, cut.code});
  }
}

void paint(IpRanges& ranges, IpRange range) {
  takeOut(ranges, range.start, range.end);
  ranges.insert(range);
}

std::optional<IpRange> parseRange(std::string_view text) {
  const size_t dash = text.find('-');
  const size_t split = dash != text.npos ? dash : text.find('/');
  const auto start = ipv4Number(trimmed(text.substr(0, split)));
  if (!start) return {};
  const std::string_view rest = split == text.npos ? std::string_view() : trimmed(text.substr(split + 1));
  if (dash != text.npos) return IpRange{*start, ipv4Number(rest).value_or(*start), 0};
  const int32_t length = leadingInt(rest);
  if (length < 0 || length > 32) return {};
  const uint32_t hostBits = length % 32 == 0 ? 0 : UINT32_MAX >> length;
  return IpRange{*start & ~hostBits, *start | hostBits, 0};
}

IpRanges::const_iterator findRangeContaining(const IpRanges& ranges, uint32_t address) {
  auto next = ranges.lower_bound({address, address, 0});
  if (next != ranges.end() && next->contains(address)) return next;
  if (next != ranges.begin() && std::prev(next)->contains(address)) return std::prev(next);
  return ranges.end();
}

void QXIpRangeSet::clear() {
  narrow_.clear();
  wide_.clear();
}

void QXIpRangeSet::addRange(uint32_t start, uint32_t end, int8_t code) {
  if (!isNarrow(start, end)) {
    putBack(wide_, {start, end, code});
    return;
  }
  // 64 bits, so that the walk ends after the last address there is.
  for (uint64_t address = start; address <= end; ++address) {
    auto found = findRangeContaining(narrow_, static_cast<uint32_t>(address));
    if (found == narrow_.end()) continue;
    IpRange old = *found;
    narrow_.erase(found);
    address = old.end;  // ranges don't overlap, so nothing else can start before that
    if (old.code == code) {
      start = std::min(start, old.start);
      end = std::max(end, old.end);
      continue;
    }
    if (old.start < start) putBack(narrow_, {old.start, start - 1, old.code});
    if (old.end > end) putBack(narrow_, {end + 1, old.end, old.code});
  }
  putBack(narrow_, {start, end, code});
}

void QXIpRangeSet::removeRange(uint32_t start, uint32_t end) {
  takeOut(narrow_, start, end);
  takeOut(wide_, start, end);
}

std::optional<int> QXIpRangeSet::lookup(uint32_t address) const {
  for (const IpRanges* ranges : {&narrow_, &wide_}) {
    auto found = findRangeContaining(*ranges, address);
    if (found != ranges->end()) return found->code;
  }
  return std::nullopt;
}

}  // namespace Quellex
