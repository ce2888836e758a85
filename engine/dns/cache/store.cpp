#include "engine/dns/cache/store.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <new>
#include <utility>

#include "engine/dns/wire/codes.h"

namespace Quellex {
namespace {

constexpr int32_t kErased = INT32_MAX;  // as an expiry
constexpr uint32_t kBytesPerSlot = 5;
constexpr int kValueLengthBits = 13;

uint32_t sizeOf(const dns_store::Record& record) {
  return static_cast<uint32_t>(dns_store::kRecordHeader + record.key.size() + record.value.size());
}

void fold(int32_t& average, int64_t sample) {
  average = static_cast<int32_t>((average * int64_t{15} + std::max<int64_t>(sample, INT32_MIN)) / 16);
}

}  // namespace

dns_store::dns_store(const dns_store_shape& shape, std::function<void(const Record&)> leaves)
    : maximum_(static_cast<uint32_t>(std::clamp<uint64_t>(shape.size, 128, UINT32_MAX))),
      slotMask_(std::bit_ceil(maximum_ / 128 + 1) - 1),
      evicts_(shape.evicts),
      slots_(static_cast<uint32_t*>(std::calloc(slotMask_ + 1, sizeof(uint32_t)))),
      memory_(static_cast<char*>(std::malloc(maximum_))),
      leaves_(std::move(leaves)) {
  if (!slots_ || !memory_) throw std::bad_alloc();
  const uint32_t start = (slotMask_ + 1) * kBytesPerSlot;
  layOut(shape.bands, start,
         static_cast<uint32_t>(std::clamp<uint64_t>(shape.initial_size, start, maximum_)));
}

void dns_store::layOut(std::vector<dns_band_share> shares, uint32_t start, uint32_t end) {
  std::map<int32_t, uint64_t> byTtl;
  uint64_t total = 0;
  for (const dns_band_share& band : shares) {
    if (band.ttl <= 0 || band.share <= 0) continue;
    byTtl[std::min(band.ttl, kDnsLongestTtl)] += band.share;
    total += band.share;
  }
  if (!byTtl.empty()) byTtl.erase(std::prev(byTtl.end()));  // the last takes the rest

  const long double area = end - start;
  const auto add = [&](int32_t ttl, uint32_t bandEnd) {
    bands_.push_back({.ttl_limit = ttl,
                      .start = start,
                      .write = start,
                      .oldest = bandEnd,
                      .olderEnd = bandEnd,
                      .end = bandEnd});
    start = bandEnd;
  };
  for (const auto& [ttl, share] : byTtl)
    add(ttl, start + static_cast<uint32_t>(area * share / total) / 4 * 4);
  add(kDnsLongestTtl, end);
}

uint32_t dns_store::word(uint32_t position) const {
  uint32_t value;
  std::memcpy(&value, &memory_[position], sizeof value);
  return value;
}

void dns_store::setWord(uint32_t position, uint32_t value) {
  std::memcpy(&memory_[position], &value, sizeof value);
}

void dns_store::setExpiry(uint32_t position, int32_t ttl, int32_t now) {
  setWord(position + kExpiry, static_cast<uint32_t>(std::min<int64_t>(int64_t{now} + ttl, kErased - 1)));
}

dns_store::Record dns_store::at(uint32_t position) const {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&memory_[position + kLengths]);
  const uint32_t lengths = bytes[0] << 16 | bytes[1] << 8 | bytes[2];
  const std::string_view key(&memory_[position] + kRecordHeader, lengths >> kValueLengthBits);
  return {position,
          key,
          {key.end(), lengths % (1 << kValueLengthBits)},
          static_cast<int32_t>(word(position + kExpiry))};
}

size_t dns_store::bandIndex(int32_t ttl) const {
  return std::ranges::lower_bound(bands_, std::min(ttl, kDnsLongestTtl), {}, &Band::ttl_limit) -
         bands_.begin();
}

int dns_store::put(uint32_t hash, std::string_view key, std::string_view value, int32_t ttl, int32_t now,
                   std::optional<int32_t> bandTtl) {
  if (key.size() > kLongestKey || value.size() > kLongestValue) return DNS_E_INVALID;
  Band& band = bands_[bandIndex(bandTtl.value_or(ttl))];
  const uint32_t size = sizeOf({0, key, value, 0});
  if (!makeRoom(band, size, now)) return DNS_E_NOMEM;

  ttl = std::min(ttl, band.ttl_limit);
  const uint32_t position = band.write;
  setWord(position + kNext, std::exchange(slots_[hash & slotMask_], position));
  setWord(position + kHash, hash);
  setExpiry(position, ttl, now);
  const size_t lengths = key.size() << kValueLengthBits | value.size();
  char* out = &memory_[position + kLengths];
  for (const int shift : {16, 8, 0}) *out++ = static_cast<char>(lengths >> shift);
  std::ranges::copy(value, std::ranges::copy(key, out).out);

  band.write += size;
  bytesWritten_ += size;
  fold(band.average_ttl, ttl);
  return DNS_OK;
}

bool dns_store::makeRoom(Band& band, uint32_t size, int32_t now) {
  if (size > band.end - band.start) grow(uint64_t{band.start} + size);
  if (size > band.end - band.start) return false;
  while (size > band.oldest - band.write) {
    if (!evicts_) return false;
    if (band.oldest == band.olderEnd) {
      band.olderEnd = band.write;
      band.oldest = band.write = band.start;
    }
    evictOldest(band, now);
  }
  return true;
}

void dns_store::evictOldest(Band& band, int32_t now) {
  const Record record = at(band.oldest);
  if (record.expiry != kErased) {
    fold(band.average_life_left, int64_t{record.expiry} - now);
    erase(record);
    if (record.expiry > now) grow();
  }
  band.oldest += sizeOf(record);
  if (band.oldest == band.olderEnd) band.oldest = band.olderEnd = band.end;
}

int dns_store::grow(uint64_t size) {
  if (bands_.size() > 1) return DNS_E_INVALID;
  Band& band = bands_[0];
  if (band.end == maximum_ || size > maximum_) return DNS_E_INTERNAL;
  if (size == 0) size = std::min<uint64_t>(band.start + uint64_t{2} * (band.end - band.start), maximum_);
  band.end = std::max(band.end, static_cast<uint32_t>(size));
  if (band.oldest == band.olderEnd) band.oldest = band.olderEnd = band.end;
  return DNS_OK;
}

void dns_store::erase(const Record& record) {
  const uint32_t next = word(record.position + kNext);
  uint32_t& first = slots_[word(record.position + kHash) & slotMask_];
  if (first == record.position) {
    first = next;
  } else {
    uint32_t before = first;
    while (word(before + kNext) != record.position) before = word(before + kNext);
    setWord(before + kNext, next);
  }
  setWord(record.position + kExpiry, kErased);
  leaves_(record);
}

int dns_store::update(const Record& record, std::optional<std::string_view> value, int32_t ttl, int32_t now) {
  if (value.value_or(record.value).size() != record.value.size()) return DNS_E_BADQUERY;
  if (value) std::ranges::copy(*value, &memory_[record.position] + kRecordHeader + record.key.size());
  setExpiry(record.position, std::min(ttl, kDnsLongestTtl), now);
  return DNS_OK;
}

void dns_store::clear_stats() {
  bytesWritten_ = 0;
  for (Band& band : bands_) band.average_ttl = band.average_life_left = 0;
}

void dns_store::for_each(const std::function<void(const Record&, const Band&)>& visit) const {
  for (const Band& band : bands_) {
    for (auto [position, end] : {std::pair(band.oldest, band.olderEnd), std::pair(band.start, band.write)}) {
      while (position < end) {
        const Record record = at(position);
        if (record.expiry != kErased) visit(record, band);
        position += sizeOf(record);
      }
    }
  }
}

}  // namespace Quellex
