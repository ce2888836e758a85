#include "engine/dns/cache/entry.h"

#include <algorithm>

#include "engine/dns/wire/builder.h"

namespace Quellex {
namespace {

constexpr uint8_t kHasSoa = 0x80, kAuthoritative = 0x10;
constexpr size_t kNamesPointedTo = 64;

bool isStorable(int type) {
  return type > 0 && type <= DNS_LAST_TYPE && type != DNS_OPT && type != DNS_IXFR && type != DNS_AXFR &&
         type != DNS_ANY;
}

void lowerTtl(dns_cache_entry& entry, int32_t ttl) { entry.ttl = std::min(entry.ttl.value_or(ttl), ttl); }

std::string keyBytes(const dns_question& key, size_t roomBehind) {
  std::string bytes;
  bytes.reserve(kDnsKeyTypeSize + key.name.size() + roomBehind);
  dns_write_u16(bytes, key.type);
  bytes += key.name;
  return bytes;
}

void putData(std::string& bytes, dns_name_writer& names, const dns_record& record) {
  if (dns_layout_of(record.type).opaque()) dns_write_u16(bytes, record.data.size());
  names.put_fields(bytes, dns_rdata_fields(record.type, record.data).value());
}

std::string takeData(std::string_view bytes, dns_bytes& in, int type) {
  if (dns_layout_of(type).opaque()) return std::string(in.take(in.u16()));
  return dns_msg_get_fields(bytes, in, type, kDnsKeyTypeSize).joined();
}

}  // namespace

int dns_cache_entry_add_rr(dns_cache_entry& entry, dns_record record) {
  if (record.type != entry.key.type || record.record_class != entry.key.record_class ||
      !isStorable(record.type)) {
    return DNS_E_INVALID;
  }
  if (entry.soa) return DNS_E_BADQUERY;
  if (!dns_rdata_fields(record.type, record.data)) return DNS_E_PROTOCOL;
  lowerTtl(entry, record.ttl);
  entry.records.push_back(std::move(record));
  return DNS_OK;
}

int dns_cache_entry_add_soa(dns_cache_entry& entry, dns_record record) {
  if (record.type != DNS_SOA) return DNS_E_INVALID;
  if (!entry.records.empty()) return DNS_E_BADQUERY;
  const auto fields = dns_rdata_fields(DNS_SOA, record.data);
  if (!fields) return DNS_E_PROTOCOL;
  lowerTtl(entry, record.ttl);
  lowerTtl(entry, static_cast<int32_t>(std::min<uint32_t>(dns_read_u32(fields->tail.substr(16)), INT32_MAX)));
  entry.soa = std::move(record);
  return DNS_OK;
}

std::string dns_cache_entry_value(const dns_cache_entry& entry) {
  std::string bytes = keyBytes(entry.key, 128);
  const size_t keySize = bytes.size();
  dns_name_writer names(entry.key.name, kDnsKeyTypeSize, kNamesPointedTo);
  bytes += static_cast<char>((entry.soa ? kHasSoa : 0) | (entry.authoritative ? kAuthoritative : 0) |
                             (entry.rcode & DNS_RCODE_BITS));
  dns_write_u16(bytes, entry.records.size());
  for (const dns_record& record : entry.records) putData(bytes, names, record);
  if (entry.soa) {
    names.put_name(bytes, entry.soa->owner);
    putData(bytes, names, *entry.soa);
  }
  bytes.erase(0, keySize);
  return bytes;
}

bool dns_cache_entry_load_value(dns_cache_entry& entry, std::string_view value, int32_t ttl) {
  const dns_question& key = entry.key;
  dns_bytes in(value);
  const uint8_t flags = in.u8();
  const int count = in.u16();
  if (count > 0 && (flags & kHasSoa || !isStorable(key.type))) return false;
  const bool hasNames = flags & kHasSoa || dns_layout_of(key.type).names > 0;
  const std::string pointedTo = hasNames ? keyBytes(key, value.size()).append(value) : std::string();

  entry.rcode = flags & DNS_RCODE_BITS;
  entry.authoritative = flags & kAuthoritative;
  entry.ttl = ttl;
  entry.records.clear();
  entry.soa.reset();
  for (int i = 0; i < count && in.ok(); ++i) {
    entry.records.push_back({key.name, key.type, DNS_CLASS_IN, ttl, takeData(pointedTo, in, key.type)});
  }
  if (flags & kHasSoa) {
    entry.soa = dns_record{dns_msg_get_name(pointedTo, in, kDnsKeyTypeSize), DNS_SOA, DNS_CLASS_IN, ttl,
                           takeData(pointedTo, in, DNS_SOA)};
  }
  return in.usedUp();
}

dns_value_rank::dns_value_rank(std::string_view value, int32_t lifeLeft)
    : authoritative(value[0] & kAuthoritative), count(dns_read_u16(value.substr(1))), life(lifeLeft) {}

}  // namespace Quellex
