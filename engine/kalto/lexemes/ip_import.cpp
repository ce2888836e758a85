/*
 * Gathers address ranges with their data in an ordered map and writes them out as a database. Keys
 * are read into a first and last address, and ip_add stores the data once, cuts the range where
 * blocks end and puts each piece into the map. There it replaces what it covers, provided that the
 * data agrees. ip_import_create_db finally joins pieces that belong together, so the map may hold
 * more spans than the file has ranges.
 */
#include "engine/kalto/lexemes/ip_import.h"

#include <algorithm>
#include <iterator>

#include "engine/base/regex.h"
#include "engine/base/text.h"
#include "engine/kalto/lexemes/ip_storage.h"
#include "engine/zendo/text/text.h"

namespace Quellex {
namespace {

// Addresses with the same first number are a block. Ranges with equal data that only touch each other
// stay apart in the file, but for those that meet where a block ends.
constexpr uint32_t kBlock = 0xFFFFFF;

// Kept apart so that ip_import_scan_line can word its warnings; readKey only asks for good.
enum class Reading { good, badAddress, badPrefix, reversed };

Reading readRange(std::string_view key, int prefixBase, uint32_t& first, uint32_t& last) {
  key = trimmed(key);
  const auto address = ip_take_address(key);
  if (!address) return Reading::badAddress;
  first = last = *address;
  key = trimmed(key);
  if (key.empty()) return Reading::good;

  const char sign = key[0];
  key = trimmed(key.substr(1));
  if (sign == '-') {
    // ip_take_address shortens the key, so anything left after the second address makes the key
    // bad.
    const auto second = ip_take_address(key);
    if (!second || !key.empty()) return Reading::badAddress;
    last = *second;
    return last < first ? Reading::reversed : Reading::good;
  }
  uint64_t prefix = 0;
  // The number must use up the whole rest of the key. A backslash counts as a slash.
  const bool isPrefix = (sign == '/' || sign == '\\') && !key.empty() &&
                        zendo_strtoull_n(prefixBase, key, prefix) == key.size();
  if (!isPrefix || prefix > 32) return Reading::badPrefix;
  // The shift is done in 64 bits because shifting a 32-bit number by 32 is undefined. Prefix 24
  // leaves 0xFF, so 0x0A000005 gets the end 0x0A0000FF; the first address stays as written.
  last |= static_cast<uint32_t>(uint64_t{UINT32_MAX} >> prefix);
  return Reading::good;
}

bool readKey(std::string_view key, uint32_t& first, uint32_t& last) {
  return key.size() <= MAX_LEX && readRange(key, 0, first, last) == Reading::good;
}

// No span goes on into the address from before it afterwards.
void cutBefore(ip_import_ctx& import, uint32_t address) {
  // Spans don't overlap, so only the one that starts last before the address can reach across it.
  const auto behind = import.spans.lower_bound(address);
  if (behind == import.spans.begin()) return;
  ip_import_ctx::Span& before = std::prev(behind)->second;
  if (before.last < address) return;
  import.spans.emplace_hint(behind, address, before);
  // Shortened only after its tail was copied into a new span. Cutting 10-20 at 15 leaves 10-14 and
  // 15-20, both with the same addition.
  before.last = address - 1;
}

void cutAround(ip_import_ctx& import, uint32_t first, uint32_t last) {
  cutBefore(import, first);
  // After the highest address there is nothing to cut, and last + 1 would wrap to 0.
  if (last != UINT32_MAX) cutBefore(import, last + 1);
}

// The new span takes the place of what it covers, and continues the last of those.
int addInBlock(ip_import_ctx& import, uint32_t first, uint32_t last) {
  // After the cuts, each span that starts within the range also ends within it and can be erased
  // whole. The new data must already be the last in import.data. Adding 15-30 to 10-20 with equal
  // data leaves 10-14 and 15-30 under one addition, which are joined again in the file.
  cutAround(import, first, last);
  size_t addition = import.data.size() - 1;
  auto covered = import.spans.lower_bound(first);
  for (; covered != import.spans.end() && covered->first <= last; covered = import.spans.erase(covered)) {
    addition = covered->second.addition;
    // Spans before this one may be erased already, so a conflict leaves a gap in the import.
    if (import.data[addition] != import.data.back()) {
      return LEX_FAIL(LEX_FAILED,
                      "ERROR! Error in iteration %zu. Can't add IP %s:already exists with another data!\n",
                      import.data.size(), ipToString(covered->first).c_str());
    }
  }
  import.spans.emplace_hint(covered, first, ip_import_ctx::Span{last, addition});
  return LEX_OK;
}

bool continues(const ip_import_ctx& import, const ip_import_ctx::Span& before, uint32_t first,
               size_t addition) {
  // `before` has a span after it, so its last address is below the highest and the sum can't wrap.
  if (before.last + 1 != first) return false;
  return before.addition == addition ||
         ((first & kBlock) == 0 && import.data[before.addition] == import.data[addition]);
}

}  // namespace

int ip_add(ip_import_ctx& import, uint32_t first, uint32_t last, std::string_view data) {
  if (data.empty()) return LEX_FAIL(LEX_INVALID, "Unable to add record, data is empty");
  if (last < first) return LEX_FAIL(LEX_INVALID, "Invalid range");
  if (data.size() > LEX_MAX_DATA) return LEX_FAIL(LEX_INVALID, "Too huge data");
  import.data.emplace_back(data);
  // Cuts at block ends: 0x01FFFFF0 to 0x02000010 becomes one piece up to 0x01FFFFFF and one from
  // 0x02000000. The end is tested before the step, since the step after the highest block would
  // wrap to 0 and never finish.
  for (;; first = (first | kBlock) + 1) {
    const int failure = addInBlock(import, first, std::min(last, first | kBlock));
    if (failure || (first | kBlock) >= last) return failure;
  }
}

int ip_import_add(ip_import_ctx& import, std::string_view key, std::string_view data) {
  uint32_t first, last;
  return readKey(key, first, last) ? ip_add(import, first, last, data) : LEX_INVALID;
}

bool ip_is_range(std::string_view key) {
  uint32_t first, last;
  return readKey(key, first, last);
}

void ip_import_remove(ip_import_ctx& import, std::string_view key) {
  uint32_t first, last;
  if (!readKey(key, first, last)) return;
  // With both ends cut, no span sticks out of the erased part. The data stays in import.data,
  // because spans refer to it by index, but is written only if a span still uses it.
  cutAround(import, first, last);
  import.spans.erase(import.spans.lower_bound(first), import.spans.upper_bound(last));
}

bool ip_is_range_text(std::string_view key) {
  // (?1) repeats the pattern of the first address. Groups up to 999 match, and blanks may surround
  // the "-" but not the "/".
  static const QXRegex form(R"(^((?:\d{1,3}\.){3}\d{1,3})(?:[ \t]*-[ \t]*(?1)|/\d\d?)?$)");
  key = trimmed(key);
  return !key.empty() && isDigit(key[0]) && form.matches(key);
}

// Bad lines end in LEX_OK so that they don't count as a failure of the import; only what ip_add
// reports is passed on. The text is cut at "#" before its length is checked and it is converted.
int ip_import_scan_line(ip_import_ctx& import, std::string_view key, std::string_view text, int line,
                        const lex_converter& convert) {
  uint32_t first = 0, last = 0;
  const Reading reading = readRange(key, 10, first, last);
  text = text.substr(0, text.find('#'));
  std::string data;
  if (reading == Reading::reversed) {
    ZENDO_LOG_WARNING("In line %d wrong range (first > last) - ignored\n", line);
  } else if (reading != Reading::good) {
    ZENDO_LOG_WARNING("Invalid %s format \"%s\" in line %d, skipping",
                      reading == Reading::badPrefix ? "CIDR" : "IP", std::string(key).c_str(), line);
  } else if (text.size() >= LEX_MAX_DATA_TEXT) {
    ZENDO_LOG_WARNING("In line %d too long data string - ignored\n", line);
  } else if (!convert(text, data)) {
    ZENDO_LOG_WARNING("Data conversion in line %d for string \"%s\" failed, skipping", line,
                      std::string(text).c_str());
  } else {
    return ip_add(import, first, last, data);
  }
  return LEX_OK;
}

int ip_import_scan_file(ip_import_ctx& import, std::istream& lines, const lex_converter& convert,
                        int first_line) {
  return lex_read_lines(lines, first_line, [&](std::string_view key, std::string_view text, int line) {
    return ip_import_scan_line(import, key, text, line, convert);
  });
}

std::string ip_import_create_db(const ip_import_ctx& import) {
  if (import.spans.empty()) return {};
  std::string ranges;
  std::string data(4, '\0');  // so that no data has the place 0
  size_t count = 0;
  for (auto next = import.spans.begin(); next != import.spans.end(); ++count) {
    // Copies, so the range can grow while the import stays unchanged.
    auto [first, span] = *next;
    while (++next != import.spans.end() && continues(import, span, next->first, next->second.addition)) {
      span = next->second;
    }
    // The place is the size of the data area before this range's data is appended, so it points at
    // the count in front of the data. The first range gets place 4.
    for (const size_t number : {size_t{first}, size_t{span.last}, data.size()})
      appendBigEndian(ranges, number);
    appendCounted(data, import.data[span.addition]);
  }
  std::string header;
  for (const size_t number : {size_t{IP_MAGIC}, size_t{lex_version()}, count, data.size()})
    appendBigEndian(header, number);
  return header + ranges + data;
}

}  // namespace Quellex
