#pragma once

#include <functional>
#include <optional>

#include "engine/dns/cache/entry.h"
#include "engine/dns/cache/rwlock.h"
#include "engine/dns/cache/store.h"
#include "engine/dns/cache/zone_table.h"
#include "engine/dns/wire/reply.h"

// Record sets by name and type, kept until their TTL is over or newer ones need their room. Any thread
// may put, get and remove; options and the callback are set before the cache is shared. `now` is a
// reading of dns_clock().
namespace Quellex {

enum dns_cache_option : int {
  DNS_CACHE_FLAGS,
  DNS_CACHE_DEFAULT_TTL,  // for a negative answer without SOA
  DNS_CACHE_MIN_TTL,
  DNS_CACHE_MAX_ALIASES,  // a chain that reaches this length is not found
  DNS_CACHE_MAX_TTL,
};

enum dns_cache_flag : uint32_t {
  DNS_CACHE_RETURN_EXPIRED = 0x80000000,  // to those who accept them
  DNS_CACHE_KEEP_NEGATIVE = 0x40000000,
};

enum dns_cache_event : int {
  DNS_CACHE_OFFERED = 0x20000,
  DNS_CACHE_FOUND,
  DNS_CACHE_MISSED,
  DNS_CACHE_REMOVED,
  DNS_CACHE_ABSENT,  // nothing to remove
  DNS_CACHE_EVICTED,
};

struct dns_cache {
  explicit dns_cache(const dns_store_shape& shape);

  // It must not call the cache.
  std::function<void(dns_cache_event, const dns_cache_entry&)> callback;

  // The rest is for the functions of this folder.
  uint32_t flags = 0;
  int32_t default_ttl = 3600, min_ttl = 0, max_ttl = kDnsLongestTtl, max_aliases = 16;
  dns_name slow_zone;  // what lies in it is kept at least `slow_ttl` seconds; empty for none
  int32_t slow_ttl = 0;
  mutable dns_rwlock lock;
  dns_name_table zones;
  dns_store store;
};

// DNS_E_BADQUERY when the TTLs would contradict each other, DNS_E_INVALID for an unknown option.
int dns_cache_set_option(dns_cache& cache, int option, int32_t value);
int32_t dns_cache_get_option(const dns_cache& cache, int option);

// DNS_OK also when the cache prefers what it has, or doesn't keep such entries. DNS_E_PROTOCOL for an
// entry that can't be, DNS_E_INVALID for one that is too large.
int dns_cache_put(dns_cache& cache, dns_cache_entry entry, int32_t now);
// DNS_E_INTERNAL when there was nothing.
int dns_cache_remove(dns_cache& cache, const dns_question& key, int32_t now);

// The entry of exactly this name and type.
std::optional<dns_cache_entry> dns_cache_lookup(const dns_cache& cache, std::string_view name, int type,
                                                int32_t now, bool acceptExpired = false);

// All that a cache knows of a question.
struct dns_cached {
  dns_reply reply;               // as a server would give it, with the TTLs that are left
  bool complete = false;         // else it holds only the aliases that were found, if any
  int32_t ttl = kDnsLongestTtl;  // the smallest; below 0 when something has expired
};
dns_cached dns_cache_get(const dns_cache& cache, dns_question question, int32_t now,
                         bool acceptExpired = false);

// The bytes that were ever stored, and the running averages of the band that takes a TTL: the TTL of
// its records, and the life that they had left when they made room.
uint64_t dns_cache_count(const dns_cache& cache);
int32_t dns_cache_partition_first(const dns_cache& cache, int32_t ttl);
int32_t dns_cache_partition_second(const dns_cache& cache, int32_t ttl);

// ---- For the cache file

// Stores a well-formed value from a file, unless what the cache has is better.
int dns_cache_restore(dns_cache& cache, const dns_cache_entry& entry, std::string_view value, int32_t now,
                      std::optional<int32_t> bandTtl);

// A stored key: the type, the labels, and in place of a zone the reference to it.
struct dns_stored_key {
  explicit dns_stored_key(std::string_view bytes);

  int type;
  std::string_view labels;  // a whole name when there is no zone
  std::optional<int> zone;
};

}  // namespace Quellex
