#pragma once

#include <cstdint>
#include <istream>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "engine/dns/cache/cache.h"

// The file in which caches outlast a restart: a header and a chain of blocks, one for each cache. A block
// has a header, a few bytes of its writer's, the cache's zones and its entries in their stored form,
// each with its expiry on dns_clock(). Nothing in a file is trusted: what can't be gives DNS_E_FORMAT.
namespace Quellex {

struct dns_dump_source {
  const dns_cache* cache;
  std::string user_data;
};

// Replaces the file in one step. DNS_OK or DNS_E_WRITE.
int dns_dump_save(const std::string& path, std::span<const dns_dump_source> caches);

struct dns_dump_block {
  bool banded = false;  // each entry names the TTL limit of its band
  uint32_t zones = 0, entries = 0;
  std::string user_data;
  uint64_t start = 0, end = 0;  // of the zones and entries
};

// Whether the file begins like one of ours, of this version.
int dns_dump_check_header(std::istream& file);
// Lists the blocks of a file; after a failure, those before the damage.
int dns_dump_blocks(std::istream& file, std::vector<dns_dump_block>& blocks);

// Reads the entries of one block, and is the file's only reader meanwhile.
class dns_dump_cursor {
 public:
  dns_dump_cursor(std::istream& file, const dns_dump_block& block, int32_t now);

  // 1 with an entry and the life that it has left, 0 behind the last, or DNS_E_FORMAT.
  int next(dns_cache_entry& entry);
  // Of the entry that next() gave.
  std::string_view value() const { return value_; }
  std::optional<int32_t> band_ttl() const { return bandTtl_; }

 private:
  bool readZones();
  bool readKey(std::string_view bytes, dns_cache_entry& entry) const;
  std::string_view take(size_t count, size_t most);

  std::istream& file_;
  const bool banded_;
  const int32_t now_;
  uint64_t left_;
  bool ok_ = true;
  std::map<uint32_t, dns_name> zones_;
  std::string buffer_, value_;
  std::optional<int32_t> bandTtl_;
};

// DNS_E_NODATA for a block without entries. After a failure the cache keeps what came before it.
int dns_dump_load_cache(std::istream& file, const dns_dump_block& block, dns_cache& cache, int32_t now);

}  // namespace Quellex
