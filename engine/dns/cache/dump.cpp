#include "engine/dns/cache/dump.h"

#include <algorithm>
#include <initializer_list>

#include "platform/file.h"

namespace Quellex {
namespace {

constexpr uint32_t kMagic = 0x68e4488e, kVersion = 0x03000000;
constexpr size_t kFileHeaderSize = 20, kBlockHeaderSize = 24;
constexpr size_t kWriteChunk = 64 * 1024;

// ---- Writing

void putWords(std::string& out, std::initializer_list<size_t> words) {
  for (const size_t word : words) dns_write_u32(out, word);
}

// Hands on the zones and entries piece by piece, so that a save doesn't double the memory of a cache.
// The number of entries.
size_t writeContent(const dns_cache& cache, const std::function<void(std::string_view)>& write) {
  std::string out;
  for (const auto& [id, zone] : cache.zones.zones()) {
    putWords(out, {static_cast<size_t>(id), zone.name.size()});
    dns_write_u32(out += zone.name, zone.references);
  }
  dns_write_u32(out, 0);

  size_t entries = 0;
  cache.store.for_each([&](const dns_store::Record& record, const dns_store::Band& band) {
    dns_write_u16(out, record.key.size());
    dns_write_u32(out += record.key, record.value.size());
    dns_write_u32(out += record.value, static_cast<uint32_t>(record.expiry));
    if (cache.store.band_count() > 1) dns_write_u32(out, band.ttl_limit);
    ++entries;
    if (out.size() < kWriteChunk) return;
    write(out);
    out.clear();
  });
  dns_write_u16(out, 0);
  write(out);
  return entries;
}

// ---- Reading

// Fewer bytes where the file ends.
std::string readAt(std::istream& file, uint64_t position, size_t count) {
  std::string bytes(count, 0);
  file.clear();
  file.seekg(static_cast<std::streamoff>(position));
  bytes.resize(file.read(bytes.data(), static_cast<std::streamsize>(count)).gcount());
  return bytes;
}

uint64_t sizeOf(std::istream& file) {
  file.clear();
  return std::max<std::streamoff>(file.seekg(0, std::ios::end).tellg(), 0);
}

}  // namespace

int dns_dump_save(const std::string& path, std::span<const dns_dump_source> caches) {
  // A first pass tells where the blocks will lie.
  std::vector<std::shared_lock<dns_rwlock>> unchanged;
  std::vector<size_t> offsets = {0}, entries;
  size_t end = kFileHeaderSize;
  for (const auto& [cache, userData] : caches) {
    unchanged.emplace_back(cache->lock);
    offsets.push_back(end);
    end += kBlockHeaderSize + userData.size();
    entries.push_back(writeContent(*cache, [&end](std::string_view piece) { end += piece.size(); }));
  }
  offsets.push_back(0);
  if (end > UINT32_MAX) return DNS_E_WRITE;

  // It tells who wrote to the user.
  platform::FileReplacement file(path, platform::kPrivateFile);
  std::string header;
  putWords(header, {kMagic, kVersion, caches.size(), offsets[caches.size()], offsets[1]});
  file.write(header);
  for (size_t i = 0; i < caches.size(); ++i) {
    const auto& [cache, userData] = caches[i];
    header.clear();
    putWords(header, {offsets[i], offsets[i + 2], cache->store.band_count() > 1, cache->zones.zones().size(),
                      entries[i], userData.size()});
    file.write(header + userData);
    writeContent(*cache, [&file](std::string_view piece) { file.write(piece); });
  }
  return file.commit() ? DNS_OK : DNS_E_WRITE;
}

int dns_dump_check_header(std::istream& file) {
  const std::string header = readAt(file, 0, kFileHeaderSize);
  dns_bytes in(header);
  return header.size() == kFileHeaderSize && in.u32() == kMagic && in.u32() == kVersion ? DNS_OK
                                                                                        : DNS_E_FORMAT;
}

int dns_dump_blocks(std::istream& file, std::vector<dns_dump_block>& blocks) {
  if (dns_dump_check_header(file) != DNS_OK) return DNS_E_FORMAT;
  const uint64_t size = sizeOf(file);
  uint64_t offset = dns_read_u32(readAt(file, kFileHeaderSize - 4, 4));
  if (offset != 0 && offset < kFileHeaderSize) return DNS_E_FORMAT;
  while (offset != 0) {
    const std::string header = readAt(file, offset, kBlockHeaderSize);
    dns_bytes in(header);
    in.u32();  // the previous block
    const uint64_t next = in.u32();
    dns_dump_block block;
    block.banded = in.u32() != 0;
    block.zones = in.u32();
    block.entries = in.u32();
    const uint32_t userSize = in.u32();
    block.start = offset + kBlockHeaderSize + userSize;
    block.end = next == 0 ? size : next;
    if (!in.ok() || block.start > block.end || block.end > size) return DNS_E_FORMAT;
    block.user_data = readAt(file, offset + kBlockHeaderSize, userSize);
    blocks.push_back(std::move(block));
    offset = next;
  }
  return DNS_OK;
}

dns_dump_cursor::dns_dump_cursor(std::istream& file, const dns_dump_block& block, int32_t now)
    : file_(file), banded_(block.banded), now_(now), left_(block.end - block.start) {
  file_.clear();
  file_.seekg(static_cast<std::streamoff>(block.start));
  ok_ = readZones();
}

std::string_view dns_dump_cursor::take(size_t count, size_t most) {
  ok_ = ok_ && count <= most && count <= left_;
  if (!ok_) return {};
  left_ -= count;
  buffer_.resize(count);
  ok_ = file_.read(buffer_.data(), static_cast<std::streamsize>(count)).good();
  return buffer_;
}

bool dns_dump_cursor::readZones() {
  while (const uint32_t id = dns_read_u32(take(4, 4))) {
    dns_name name(take(dns_read_u32(take(4, 4)), kDnsNameLimit));
    take(4, 4);  // the cache counts the references anew
    if (!ok_ || id > dns_name_table::kHighestId || !dns_name_valid(name)) return false;
    if (!zones_.emplace(id, std::move(name)).second) return false;
  }
  return ok_;
}

bool dns_dump_cursor::readKey(std::string_view bytes, dns_cache_entry& entry) const {
  const dns_stored_key key(bytes);
  entry.key.name = key.labels;
  entry.key.type = key.type;
  entry.key.record_class = DNS_CLASS_IN;
  entry.zone_size = 0;
  if (key.zone) {
    const auto zone = zones_.find(*key.zone);
    if (zone == zones_.end()) return false;
    entry.key.name += zone->second;
    entry.zone_size = zone->second.size();
  }
  return dns_name_valid(entry.key.name);
}

int dns_dump_cursor::next(dns_cache_entry& entry) {
  const size_t keySize = dns_read_u16(take(2, 2));
  if (ok_ && keySize == 0) return 0;
  const bool hasKey = readKey(take(keySize, kDnsKeyTypeSize + kDnsNameLimit), entry);
  value_ = take(dns_read_u32(take(4, 4)), dns_store::kLongestValue);
  const int64_t life = int64_t{static_cast<int32_t>(dns_read_u32(take(4, 4)))} - now_;
  if (banded_) bandTtl_ = static_cast<int32_t>(dns_read_u32(take(4, 4)));

  ok_ = ok_ && hasKey &&
        dns_cache_entry_load_value(entry, value_, static_cast<int32_t>(std::max<int64_t>(life, -INT32_MAX)));
  return ok_ ? 1 : DNS_E_FORMAT;
}

int dns_dump_load_cache(std::istream& file, const dns_dump_block& block, dns_cache& cache, int32_t now) {
  if (block.entries == 0) return DNS_E_NODATA;
  dns_dump_cursor cursor(file, block, now);
  dns_cache_entry entry;
  int result;
  while ((result = cursor.next(entry)) == 1) {
    if (*entry.ttl > cache.max_ttl) continue;  // from a clock that was ahead
    result = dns_cache_restore(cache, entry, cursor.value(), now, cursor.band_ttl());
    if (result != DNS_OK) break;
  }
  return result;
}

}  // namespace Quellex
