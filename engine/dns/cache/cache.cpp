/*
 * Keeps DNS record sets in a byte store under their name and type, and answers whole questions
 * from them. Entries come in through put or restore, which differ in how they treat the TTL and in
 * the rule for replacing what stands, and both end in store(). Lookups go through a Finder, which
 * holds the shared lock, while store() and remove take the exclusive one. Where an entry has a
 * zone, its key ends in the zone's id; such a record holds one reference in the zone table, which
 * recordLeaves() gives back.
 */
#include "engine/dns/cache/cache.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "engine/dns/wire/time.h"

namespace Quellex {
namespace {

constexpr uint16_t kZoneReference = 0xc000;

// A name that is looked for, under one type after the other.
class Sought {
 public:
  // The hash is taken over the lower-cased name, so spellings that differ in case share it. The
  // name itself is kept as a view and must outlive this object; it may have at most kDnsNameLimit
  // bytes.
  explicit Sought(std::string_view name) : name_(name) {
    std::array<char, kDnsNameLimit> lower;
    const auto end = std::ranges::transform(name, lower.begin(), lowerCase).out;
    nameHash_ = std::hash<std::string_view>()({lower.begin(), end});
  }

  std::string_view name() const { return name_; }
  uint32_t hash(int type) const { return static_cast<uint32_t>(nameHash_ + type * 0x9e3779b1u); }

  std::optional<dns_store::Record> in(const dns_cache& cache, int type) const {
    return cache.store.find(hash(type), [&](std::string_view bytes) {
      const dns_stored_key key(bytes);
      // The labels are compared with as much of the name as they cover. For a.org in the zone org
      // that is the two bytes of "a", and the zone's name must then equal the rest. As labels
      // longer than the name fail here, the next substr() starts within it.
      if (key.type != type || !dns_name_equal(key.labels, name_.substr(0, key.labels.size()))) return false;
      return !key.zone || dns_name_equal(cache.zones.name(*key.zone), name_.substr(key.labels.size()));
    });
  }

 private:
  std::string_view name_;
  size_t nameHash_;
};

// Below 0 when it has expired. One that had longer to live than any can was stored by a clock that was ahead.
int32_t lifeLeft(const dns_cache& cache, const dns_store::Record& record, int32_t now) {
  // 64 bits, since the difference of two int32_t can overflow. A life of 0 is still valid: an
  // expiry of 1010 gives 0 at 1010 and -1 at 1011. Lowering max_ttl makes records with more life
  // than that count as expired.
  const int64_t life = int64_t{record.expiry} - now;
  if (life > cache.max_ttl) return -1;
  return static_cast<int32_t>(std::clamp<int64_t>(life, -(INT32_MAX - 1), kDnsLongestTtl));
}

void report(const dns_cache& cache, dns_cache_event event, const dns_cache_entry& entry) {
  if (cache.callback) cache.callback(event, entry);
}

// The store calls this for a record that goes, also when erase() was asked for, so a removal
// reports DNS_CACHE_EVICTED before DNS_CACHE_REMOVED. The name is put together before the zone is
// released, because the release may drop the zone's name.
void recordLeaves(dns_cache& cache, const dns_store::Record& record) {
  const dns_stored_key key(record.key);
  if (cache.callback) {
    dns_cache_entry entry{{dns_name(key.labels).append(cache.zones.name(key.zone.value_or(0))), key.type}};
    dns_cache_entry_load_value(entry, record.value, lifeLeft(cache, record, dns_clock()));
    cache.callback(DNS_CACHE_EVICTED, entry);
  }
  if (key.zone) cache.zones.release(*key.zone);
}

// ---- Storing

// What stands has not expired, in both rules.
bool answerReplaces(const dns_value_rank& offered, const dns_value_rank& standing) {
  if (offered.life < 0) return false;
  if (offered.authoritative != standing.authoritative) return offered.authoritative;
  // An answer needs at least as many records and more than half of the life that is left. Against
  // one record with 100 seconds, one with 51 wins (100 < 102) and one with 50 does not.
  return standing.count <= offered.count && standing.life < 2 * offered.life;
}

bool savedReplaces(const dns_value_rank& saved, const dns_value_rank& standing) {
  if (saved.life < 0) return false;
  if (saved.authoritative != standing.authoritative) return saved.authoritative;
  // More records are enough here even with a shorter life, and so is more than twice the life even
  // with fewer records.
  return standing.count < saved.count || saved.life > 2 * standing.life;
}

// The entry's TTL must be set. The hash covers the whole name, so a record is found again whether
// or not it was stored with a zone.
int store(dns_cache& cache, const dns_cache_entry& entry, std::string_view value, int32_t now,
          bool (*replaces)(const dns_value_rank&, const dns_value_rank&),
          std::optional<int32_t> bandTtl = {}) {
  if (value.size() > dns_store::kLongestValue) return DNS_E_INVALID;
  const Sought sought(entry.key.name);
  std::string key;
  dns_write_u16(key, entry.key.type);
  key += entry.key.name;

  const std::lock_guard lock(cache.lock);
  const auto standing = sought.in(cache, entry.key.type);
  // An expired record has no say: whatever is offered takes its place without asking the rule.
  if (standing && lifeLeft(cache, *standing, now) >= 0 &&
      !replaces({value, *entry.ttl}, {standing->value, lifeLeft(cache, *standing, now)})) {
    return DNS_OK;
  }
  // Most replies name their zone's servers again, and copies of them would push out everything else.
  if (standing && standing->value == value && standing->expiry == int64_t{now} + *entry.ttl) return DNS_OK;

  int zone = 0;
  // The zone must be whole labels at the end of the name. For MX of a.bl in the zone bl with id 1,
  // the last four bytes are cut off and the key becomes 000f 0161 c001. This comes before the
  // erase below, so a zone that can't be added leaves the standing record in place, and a zone
  // that both records share is not dropped in between.
  if (entry.zone_size > kDnsRoot.size()) {
    zone = cache.zones.add(std::string_view(key).substr(key.size() - entry.zone_size));
    if (zone == 0) return DNS_E_INTERNAL;
    key.resize(key.size() - entry.zone_size);
    dns_write_u16(key, kZoneReference | zone);
  }
  if (standing) cache.store.erase(*standing);
  // To be full is no failure of a cache.
  if (cache.store.put(sought.hash(entry.key.type), key, value, *entry.ttl, now, bandTtl) != DNS_OK)
    cache.zones.release(zone);
  return DNS_OK;
}

// ---- Finding

// Looks under the cache's lock, which it holds for as long as it lives.
class Finder {
 public:
  Finder(const dns_cache& cache, int32_t now, bool acceptExpired)
      : cache_(cache),
        lock_(cache.lock),
        now_(now),
        expiredToo_(acceptExpired && cache.flags & DNS_CACHE_RETURN_EXPIRED) {}

  std::optional<dns_cache_entry> operator()(const Sought& sought, int type) const {
    const auto record = sought.in(cache_, type);
    const bool found = record && (lifeLeft(cache_, *record, now_) >= 0 || expiredToo_);
    // Without a callback a miss needs no entry. With one, it gets the name as it was asked for,
    // which may differ in case from the stored one.
    if (!found && !cache_.callback) return std::nullopt;

    std::optional<dns_cache_entry> entry = dns_cache_entry{{dns_name(sought.name()), type}};
    if (found) dns_cache_entry_load_value(*entry, record->value, lifeLeft(cache_, *record, now_));
    // Runs under the shared lock, which is why the callback must not call the cache.
    report(cache_, found ? DNS_CACHE_FOUND : DNS_CACHE_MISSED, *entry);
    if (!found) entry.reset();
    return entry;
  }

 private:
  const dns_cache& cache_;
  const std::shared_lock<dns_rwlock> lock_;
  const int32_t now_;
  const bool expiredToo_;
};

// May run several times for DNS_ANY: the records add up and the smallest TTL stays.
void conclude(dns_cached& cached, dns_cache_entry&& entry) {
  cached.complete = true;
  cached.ttl = std::min(cached.ttl, *entry.ttl);
  cached.reply.flags |= entry.rcode;
  cached.reply.soa = std::move(entry.soa);
  std::ranges::move(entry.records, std::back_inserter(cached.reply.records));
}

void findRecords(dns_cached& cached, const Finder& find, const Sought& sought) {
  if (const int type = cached.reply.question.type; type != DNS_ANY) {
    // An empty set counts as well: it makes the answer complete, with no records.
    if (auto set = find(sought, type); set && set->rcode == DNS_NOERROR) conclude(cached, std::move(*set));
    return;
  }
  for (const int type : {DNS_CNAME, DNS_NS, DNS_PTR, DNS_MX, DNS_TXT, DNS_SOA, DNS_A}) {
    auto set = find(sought, type);
    // That one type is empty says nothing of the others, so empty sets are passed over. Complete
    // then means that at least one of these types was found.
    if (set && set->rcode == DNS_NOERROR && !set->records.empty()) conclude(cached, std::move(*set));
  }
}

}  // namespace

dns_stored_key::dns_stored_key(std::string_view bytes) : type(dns_read_u16(bytes)) {
  labels = bytes.substr(std::min(kDnsKeyTypeSize, bytes.size()));
  size_t at = 0;
  while (at < labels.size() && labels[at] != 0 && static_cast<uint8_t>(labels[at]) < 64) at += 1 + labels[at];
  // A whole name stops the walk at its final 0, one byte before the end, and has no zone. A
  // reference begins with a byte of 64 or more and has exactly two bytes: c001 gives zone 1.
  if (at + 2 != labels.size() || labels[at] == 0) return;
  zone = dns_read_u16(labels.substr(at)) & dns_name_table::kHighestId;
  labels.remove_suffix(2);
}

// The store keeps a pointer to this object, so the cache must stay where it was built. `zones` is
// declared before `store` and therefore outlives it.
dns_cache::dns_cache(const dns_store_shape& shape)
    : store(shape, [this](const dns_store::Record& record) { recordLeaves(*this, record); }) {}

int dns_cache_set_option(dns_cache& cache, int option, int32_t value) {
  const auto setWithin = [value](int32_t& setting, int32_t lowest, int32_t highest) {
    if (value < lowest || value > highest) return DNS_E_BADQUERY;
    setting = value;
    return DNS_OK;
  };
  switch (option) {
    case DNS_CACHE_FLAGS:
      cache.flags = value & (DNS_CACHE_RETURN_EXPIRED | DNS_CACHE_KEEP_NEGATIVE);
      return DNS_OK;
    case DNS_CACHE_DEFAULT_TTL:
      return setWithin(cache.default_ttl, cache.min_ttl, cache.max_ttl);
    case DNS_CACHE_MIN_TTL:
      // Each bound is checked against the other, so min_ttl never exceeds max_ttl, as std::clamp()
      // requires. The default may end up below a raised minimum; dns_cache_put() lifts it.
      return setWithin(cache.min_ttl, INT32_MIN, cache.max_ttl);
    case DNS_CACHE_MAX_ALIASES:
      return setWithin(cache.max_aliases, INT32_MIN, INT32_MAX);
    case DNS_CACHE_MAX_TTL:
      return setWithin(cache.max_ttl, cache.min_ttl, INT32_MAX);
    default:
      return DNS_E_INVALID;
  }
}

int32_t dns_cache_get_option(const dns_cache& cache, int option) {
  // In the order of dns_cache_option, whose values are the indices.
  const int32_t values[] = {static_cast<int32_t>(cache.flags), cache.default_ttl, cache.min_ttl,
                            cache.max_aliases, cache.max_ttl};
  return option >= 0 && option < std::ssize(values) ? values[option] : DNS_E_INVALID;
}

int dns_cache_put(dns_cache& cache, dns_cache_entry entry, int32_t now) {
  const int type = entry.key.type;
  if (entry.key.record_class != DNS_CLASS_IN) return DNS_OK;
  if (type == DNS_OPT || type == DNS_AXFR || (type == DNS_CNAME && entry.records.size() > 1))
    return DNS_E_PROTOCOL;
  const bool negative = entry.rcode != DNS_NOERROR || entry.records.empty();
  if (negative && !(cache.flags & DNS_CACHE_KEEP_NEGATIVE)) return DNS_OK;

  const bool slow = !cache.slow_zone.empty() && dns_name_within(entry.key.name, cache.slow_zone);
  // Clamped itself, so that the range in the next line stays valid. With bounds of 10 and 3600 and
  // a slow_ttl of 100, a TTL of 5 becomes 100.
  const int32_t least = slow ? std::clamp(cache.slow_ttl, cache.min_ttl, cache.max_ttl) : cache.min_ttl;
  entry.ttl = std::clamp(entry.ttl.value_or(cache.default_ttl), least, cache.max_ttl);
  // Reported before the lock is taken and with the bounded TTL, even if store() then keeps what
  // stands.
  report(cache, DNS_CACHE_OFFERED, entry);
  return store(cache, entry, dns_cache_entry_value(entry), now, answerReplaces);
}

// Unlike dns_cache_put(), this doesn't bound the TTL; lifeLeft() treats one above max_ttl as
// expired.
int dns_cache_restore(dns_cache& cache, const dns_cache_entry& entry, std::string_view value, int32_t now,
                      std::optional<int32_t> bandTtl) {
  return store(cache, entry, value, now, savedReplaces, bandTtl);
}

int dns_cache_remove(dns_cache& cache, const dns_question& key, int32_t now) {
  if (key.record_class != DNS_CLASS_IN) return DNS_E_INTERNAL;
  const std::lock_guard lock(cache.lock);
  const auto record = Sought(key.name).in(cache, key.type);
  if (record) cache.store.erase(*record);
  // An expired record is erased too, but the caller is told that there was nothing.
  const bool wasThere = record && lifeLeft(cache, *record, now) >= 0;
  report(cache, wasThere ? DNS_CACHE_REMOVED : DNS_CACHE_ABSENT, {key});
  return wasThere ? DNS_OK : DNS_E_INTERNAL;
}

std::optional<dns_cache_entry> dns_cache_lookup(const dns_cache& cache, std::string_view name, int type,
                                                int32_t now, bool acceptExpired) {
  return Finder(cache, now, acceptExpired)(Sought(name), type);
}

dns_cached dns_cache_get(const dns_cache& cache, dns_question question, int32_t now, bool acceptExpired) {
  // Read before the question is moved from.
  const int type = question.type, wantedClass = question.record_class;
  dns_cached cached{{.question = std::move(question), .flags = DNS_FLAG_QR | DNS_FLAG_RD | DNS_FLAG_RA}};
  if (wantedClass != DNS_CLASS_IN && wantedClass != DNS_CLASS_ANY) return cached;

  // One Finder for the whole chain, so no writer can change it between two aliases.
  const Finder find(cache, now, acceptExpired);
  std::vector<dns_record>& aliases = cached.reply.aliases;
  do {
    const Sought sought(cached.reply.final_name());
    // A name that doesn't exist is stored under DNS_ANY and settles the question for whatever type
    // was asked.
    if (auto denial = find(sought, DNS_ANY); denial && denial->rcode == DNS_NXDOMAIN) {
      conclude(cached, std::move(*denial));
      return cached;
    }
    // A question for CNAME wants the alias itself, and findRecords() looks for it under DNS_ANY.
    auto alias = type == DNS_CNAME || type == DNS_ANY ? std::nullopt : find(sought, DNS_CNAME);
    if (!alias || alias->rcode != DNS_NOERROR || alias->records.size() != 1) {
      findRecords(cached, find, sought);
      return cached;
    }
    cached.ttl = std::min(cached.ttl, *alias->ttl);
    aliases.push_back(std::move(alias->records[0]));
  } while (std::ssize(aliases) < cache.max_aliases);
  // Aliases that lead in a circle end here too, since their number grows until it meets the limit.
  aliases.clear();
  return cached;
}

uint64_t dns_cache_count(const dns_cache& cache) {
  const std::shared_lock lock(cache.lock);
  return cache.store.bytes_written();
}

int32_t dns_cache_partition_first(const dns_cache& cache, int32_t ttl) {
  const std::shared_lock lock(cache.lock);
  return cache.store.band_for_ttl(ttl).average_ttl;
}

int32_t dns_cache_partition_second(const dns_cache& cache, int32_t ttl) {
  const std::shared_lock lock(cache.lock);
  return cache.store.band_for_ttl(ttl).average_life_left;
}

}  // namespace Quellex
