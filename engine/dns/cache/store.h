#pragma once

#include <cstdint>
#include <cstdlib>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace Quellex {

inline constexpr int32_t kDnsLongestTtl = 604'800;

// The part of a store that takes the records with TTLs up to a limit.
struct dns_band_share {
  int32_t ttl = 0;
  int32_t share = 0;
};

struct dns_store_shape {
  uint64_t size = 0;                       // bytes, at most 4 GB of them
  std::vector<dns_band_share> bands = {};  // none: one for all
  // A store of one band may begin smaller; it doubles whenever a record goes before its time.
  uint64_t initial_size = UINT64_MAX;
  bool evicts = true;  // else a full band refuses
};

// Keys and values with an expiry, in one block of memory that is touched only as it fills. Each band
// is a ring: a new record takes the place of the oldest. The store doesn't know what a key means, so
// its user hashes and compares them, and erases a record before it puts one of the same key.
class dns_store {
 public:
  static constexpr size_t kLongestKey = 1024, kLongestValue = 4096, kRecordHeader = 15;

  // Its views last until the next change of the store.
  struct Record {
    uint32_t position;
    std::string_view key, value;
    int32_t expiry;
  };

  struct Band {
    int32_t ttl_limit = kDnsLongestTtl;
    int32_t average_ttl = 0;
    int32_t average_life_left = 0;  // of the records that made room

    // New records lie from start to write, those from before the last turn from oldest to olderEnd.
    uint32_t start = 0, write = 0, oldest = 0, olderEnd = 0, end = 0;
  };

  // `leaves` is told once of each record that is erased or makes room. Throws std::bad_alloc.
  dns_store(const dns_store_shape& shape, std::function<void(const Record&)> leaves);

  // Into the band for the TTL, or that for `bandTtl`. DNS_OK, DNS_E_INVALID for a key or value that is
  // too long, DNS_E_NOMEM when there is no room.
  int put(uint32_t hash, std::string_view key, std::string_view value, int32_t ttl, int32_t now,
          std::optional<int32_t> bandTtl = {});
  void erase(const Record& record);
  // Another expiry for a record and, where one is given, another value, which is as long as the old one; else
  // DNS_E_BADQUERY.
  int update(const Record& record, std::optional<std::string_view> value, int32_t ttl, int32_t now);

  // Expired records are found, too.
  template <class Matches>
  std::optional<Record> find(uint32_t hash, Matches matchesKey) const {
    uint32_t position = slots_[hash & slotMask_];
    for (int looked = 0; position != 0 && looked < kLongestSearch;
         ++looked, position = word(position + kNext)) {
      if (word(position + kHash) != hash) continue;
      if (const Record record = at(position); matchesKey(record.key)) return record;
    }
    return std::nullopt;
  }

  // A store that began smaller gets this size, or with 0 twice its room. It does so itself, too.
  // DNS_E_INVALID where there are several bands, DNS_E_INTERNAL when it would become too large.
  int grow(uint64_t size = 0);

  // Band by band, the oldest first.
  void for_each(const std::function<void(const Record&, const Band&)>& visit) const;

  size_t band_count() const { return bands_.size(); }
  const Band& band_for_ttl(int32_t ttl) const { return bands_[bandIndex(ttl)]; }
  uint64_t bytes_written() const { return bytesWritten_; }
  // These bytes and the averages of the bands begin at 0 again.
  void clear_stats();

 private:
  static constexpr int kLongestSearch = 101;
  // A record's header: three words, then both lengths in three bytes.
  static constexpr uint32_t kNext = 0, kHash = 4, kExpiry = 8, kLengths = 12;

  struct Free {
    void operator()(void* memory) const { std::free(memory); }
  };

  uint32_t word(uint32_t position) const;
  void setWord(uint32_t position, uint32_t value);
  void setExpiry(uint32_t position, int32_t ttl, int32_t now);
  Record at(uint32_t position) const;
  size_t bandIndex(int32_t ttl) const;
  void layOut(std::vector<dns_band_share> shares, uint32_t start, uint32_t end);
  bool makeRoom(Band& band, uint32_t size, int32_t now);
  void evictOldest(Band& band, int32_t now);

  const uint32_t maximum_;
  const uint32_t slotMask_;
  const bool evicts_;
  // Positions count as if the slots lay in front of the bands, so 0 is no record.
  const std::unique_ptr<uint32_t[], Free> slots_;
  const std::unique_ptr<char[], Free> memory_;
  const std::function<void(const Record&)> leaves_;
  std::vector<Band> bands_;
  uint64_t bytesWritten_ = 0;
};

}  // namespace Quellex
