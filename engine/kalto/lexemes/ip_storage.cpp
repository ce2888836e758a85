/*
 * Opens a database of address ranges, finds the range that holds an address and exports them all.
 * readHeader recognises the layout, checks the sizes and sets views into the mapped file. Search
 * and export then read through columnOf and readData, which choose the layout by the stored
 * version, so the header must have been read before either is used.
 */
#include "engine/kalto/lexemes/ip_storage.h"

#include <algorithm>
#include <charconv>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// Old files hold a count, the ranges without places, and then four bytes of data for each.
constexpr size_t kOldData = 4;

size_t rangeSize(const ip_storage_ctx& storage) { return lex_is_old(storage.version) ? 8 : 12; }

enum Column { kFirst, kLast, kPlace };

// Range 2 has its last address at 2 * 12 + 4 = 28, or at 2 * 8 + 4 = 20 in an old file. kPlace is
// only for new files, as old ranges have no third column.
uint32_t columnOf(const ip_storage_ctx& storage, uint32_t range, Column column) {
  const size_t at = range * rangeSize(storage) + 4 * column;
  return lex_is_old(storage.version) ? readLittleEndian(storage.ranges, at)
                                     : readBigEndian(storage.ranges, at);
}

int readData(const ip_storage_ctx& storage, uint32_t range, std::string_view& data) {
  if (lex_is_old(storage.version)) {
    data = storage.data.substr(range * kOldData, kOldData);
    return LEX_OK;
  }
  const uint32_t place = columnOf(storage, range, kPlace);
  // The place comes from the file, and substr throws when it lies beyond the data, so it is
  // compared first.
  const bool isInside = place < storage.data.size() && readCounted(storage.data.substr(place), data) > 0;
  return isInside ? LEX_OK : LEX_FAIL(LEX_FAILED, "Invalid data offset for IP range");
}

bool readHeader(ip_storage_ctx& storage) {
  const std::string_view bytes = storage.file.bytes();
  // Four bytes hold the count of an old file. The upper limit lets ip_search give positions in 32
  // bits.
  if (bytes.size() < 4 || bytes.size() > UINT32_MAX) return false;
  // The size is tested first, so that the reads at 0 and 4 stay inside. What lacks the magic
  // number is taken for an old file and must then pass the size check as one.
  const bool isOld =
      bytes.size() < 16 || readBigEndian(bytes, 0) != IP_MAGIC || lex_is_old(readBigEndian(bytes, 4));
  const size_t header = isOld ? 4 : 16;
  storage.version = isOld ? LEX_OLD_VERSION : readBigEndian(bytes, 4);
  storage.count = isOld ? readLittleEndian(bytes, 0) : readBigEndian(bytes, 8);
  // rangeSize depends on the version, which must be set by now. An old file with 2 ranges needs 4
  // + 16 + 8 = 28 bytes.
  const uint64_t ranges = storage.count * rangeSize(storage);
  const uint64_t data = isOld ? storage.count * kOldData : readBigEndian(bytes, 12);
  // A file whose version has a higher top byte than this library's is refused.
  if (storage.version >> 24 > lex_version() >> 24 || !holdsBytes(bytes, header + ranges, data)) return false;
  storage.ranges = bytes.substr(header, ranges);
  storage.data = bytes.substr(header + ranges, data);
  return true;
}

}  // namespace

std::unique_ptr<ip_storage_ctx> ip_storage_init(const std::string& path) {
  auto storage = std::make_unique<ip_storage_ctx>();
  storage->file = platform::MappedFile(path);
  if (readHeader(*storage)) return storage;
  ZENDO_LOG_ERROR(LEX_INVALID, "DB file is invalid or inaccessible");
  return nullptr;
}

int ip_search(const ip_storage_ctx& storage, std::string_view text, std::string_view& data,
              uint32_t& position) {
  const auto address = ip_take_address(text);
  if (!address) return LEX_INVALID;
  uint32_t range = 0;  // the first that doesn't end before the address
  // Works only because the ranges ascend without overlapping, so their ends ascend too. With 10-20
  // and 30-40, a search for 25 stops at the second range, whose start is above 25: not found.
  for (uint32_t end = storage.count; range < end;) {
    const uint32_t middle = range + (end - range) / 2;
    if (columnOf(storage, middle, kLast) < *address) {
      range = middle + 1;
    } else {
      end = middle;
    }
  }
  // The count is compared first, since after a search past all ranges, or in an empty file, there
  // is no range to read.
  if (range == storage.count || columnOf(storage, range, kFirst) > *address) return 0;
  position =
      static_cast<uint32_t>(storage.ranges.data() + range * rangeSize(storage) - storage.file.bytes().data());
  const int failure = readData(storage, range, data);
  return failure ? failure : 1;
}

int ip_storage_export_ext(const ip_storage_ctx& storage, const lex_visitor& visit) {
  for (uint32_t range = 0; range < storage.count; ++range) {
    std::string_view data;
    // Data that can't be read ends the export, while a range that the visitor turns down is only
    // logged.
    if (const int failure = readData(storage, range, data)) return failure;
    const std::string key =
        ipToString(columnOf(storage, range, kFirst)) + '-' + ipToString(columnOf(storage, range, kLast));
    if (!visit(key, data))
      ZENDO_LOG_WARNING("User data exporting error (error: %d), skipping range", LEX_FAILED);
  }
  return LEX_OK;
}

int ip_storage_export(const ip_storage_ctx& storage, std::ostream& lines, const lex_printer& print) {
  return lex_write_lines(lines, print,
                         [&](const lex_visitor& visit) { return ip_storage_export_ext(storage, visit); });
}

std::optional<uint32_t> ip_take_address(std::string_view& text) {
  const char* at = text.data();
  const char* const end = at + text.size();
  uint32_t address = 0;
  for (int group = 0; group < 4; ++group) {
    // The end is checked before the character is read. The text is changed only on success, and
    // what follows the fourth number is left in it for the caller.
    if (group > 0 && (at == end || *at++ != '.')) return {};
    // The one-byte type makes from_chars refuse numbers above 255. Groups 1, 2, 3 and 4 give
    // 0x01020304.
    uint8_t number = 0;
    const auto read = std::from_chars(at, end, number);
    if (read.ec != std::errc()) return {};
    address = address << 8 | number;
    at = read.ptr;
  }
  text = {at, end};
  return address;
}

}  // namespace Quellex
