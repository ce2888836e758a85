#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dns/wire/record.h"

namespace Quellex {

// The records of one name and type, or the word that there are none.
struct dns_cache_entry {
  dns_question key;
  size_t zone_size = 0;  // so many bytes at the name's end are a zone that other keys share
  int rcode = DNS_NOERROR;
  bool authoritative = false;
  std::optional<int32_t> ttl = {};  // the smallest of its records; what is left, once it is stored
  std::vector<dns_record> records = {};
  std::optional<dns_record> soa = {};  // only without records
};

// DNS_E_INVALID for a record of another type or class or of a type that is never stored, DNS_E_BADQUERY
// beside an SOA, DNS_E_PROTOCOL for data that don't suit the type.
int dns_cache_entry_add_rr(dns_cache_entry& entry, dns_record record);
// The same for the SOA of a negative answer, which also bounds its TTL by the zone's minimum.
int dns_cache_entry_add_soa(dns_cache_entry& entry, dns_record record);

// The stored form of an entry is its key, the type and the name, and then its value: a byte of flags,
// the count and the records. Names in the value point back from the key's first byte.
inline constexpr size_t kDnsKeyTypeSize = 2;

std::string dns_cache_entry_value(const dns_cache_entry& entry);
// For an entry that has its key. False when the value is malformed.
bool dns_cache_entry_load_value(dns_cache_entry& entry, std::string_view value, int32_t ttl);

// What decides between two values for one key.
struct dns_value_rank {
  dns_value_rank(std::string_view value, int32_t lifeLeft);

  bool authoritative;
  int count;
  int64_t life;
};

}  // namespace Quellex
