#include "engine/dns/cache/replies.h"

#include <algorithm>

namespace Quellex {
namespace {

// Stores the sets of one reply.
struct SetWriter {
  dns_cache& cache;
  int32_t now;
  bool authoritative = false;
  std::string_view asked = {};
  size_t zoneSize = 0;

  dns_cache_entry entryFor(dns_question key) const {
    const size_t zone = dns_name_equal(key.name, asked) ? zoneSize : 0;
    return {std::move(key), zone};
  }

  bool putSets(std::vector<dns_record> records) const {
    const auto before = [](const dns_record& a, const dns_record& b) { return dns_rr_compare(a, b) < 0; };
    const auto same = [](const dns_record& a, const dns_record& b) { return dns_rr_compare(a, b) == 0; };
    if (records.size() > 1) std::ranges::stable_sort(records, before);
    records.erase(std::unique(records.begin(), records.end(), same), records.end());

    bool stored = true;
    for (auto record = records.begin(); record != records.end();) {
      dns_cache_entry set = entryFor({record->owner, record->type, record->record_class});
      set.authoritative = authoritative;
      for (; record != records.end() && record->type == set.key.type &&
             dns_name_equal(record->owner, set.key.name);
           ++record) {
        if (dns_cache_entry_add_rr(set, std::move(*record)) != DNS_OK) return false;
      }
      stored &= dns_cache_put(cache, std::move(set), now) == DNS_OK;
    }
    return stored;
  }

  void putDenial(const dns_reply& reply) const {
    const int type = reply.rcode() == DNS_NXDOMAIN ? DNS_ANY : reply.question.type;
    dns_cache_entry entry = entryFor({dns_name(reply.final_name()), type, reply.question.record_class});
    entry.rcode = reply.rcode();
    if (const dns_record* soa = reply.denial()) dns_cache_entry_add_soa(entry, *soa);
    dns_cache_put(cache, std::move(entry), now);
  }
};

// Runs `use` with the key of a query type and a name.
template <class Use>
int withKey(int type, std::string_view text, Use use) {
  if (type <= 0 || type > DNS_LAST_TYPE) return ORVEL_BAD_PARAMETER;
  auto name = text.empty() ? std::nullopt : dns_text_to_name(text);
  return name ? use(dns_question{std::move(*name), type}) : ORVEL_FAILED;
}

int succeeded(bool success) { return success ? ORVEL_OK : ORVEL_FAILED; }

}  // namespace

void dns_cache_store_reply(dns_cache& cache, const dns_reply& reply, bool denies, size_t zoneSize,
                           int32_t now) {
  const SetWriter writer{cache, now, (reply.flags & DNS_FLAG_AA) != 0, reply.question.name, zoneSize};
  writer.putSets(reply.aliases);
  writer.putSets(reply.records);
  if (denies) writer.putDenial(reply);
}

void dns_cache_store_glue(dns_cache& cache, const dns_reply& reply, int32_t now) {
  if (reply.servers.empty()) return;
  const SetWriter writer{cache, now};
  writer.putSets(reply.servers);
  std::vector<dns_record> addresses = reply.addresses;
  std::erase_if(addresses, [&](const dns_record& address) {
    return std::ranges::none_of(reply.servers, [&](const dns_record& server) {
      return dns_name_equal(dns_record_target(server), address.owner);
    });
  });
  writer.putSets(std::move(addresses));
}

int dns_cache_add_answer(dns_cache& cache, int type, std::string_view name, std::string_view packet,
                         int32_t now) {
  return withKey(type, name, [&](dns_question question) -> int {
    if (packet.size() <= kDnsHeaderSize) return ORVEL_FAILED;
    dns_reply reply{std::move(question)};
    const dns_verdict verdict = dns_check_answer(packet, kDnsRoot, reply);
    if (verdict == dns_verdict::malformed_alias) return DNS_E_PROTOCOL;
    if (verdict != dns_verdict::sound) return ORVEL_FAILED;

    const bool settled = reply.rcode() == DNS_NOERROR || reply.rcode() == DNS_NXDOMAIN;
    const bool foreignSoa = reply.soa && !reply.denial();
    if (!settled) reply.records.clear();
    reply.flags &= ~DNS_FLAG_AA;  // it came at second hand
    dns_cache_store_reply(cache, reply, settled && reply.records.empty() && !foreignSoa, 0, now);
    return ORVEL_OK;
  });
}

int dns_cache_put_answer(dns_cache& cache, int queryType, std::string_view name, const dns_answer& answer,
                         int32_t now) {
  return withKey(dns_base_type(queryType), name, [&](const dns_question& key) {
    auto records = dns_answer_records(queryType, key.name, answer);
    return succeeded(records && SetWriter{cache, now}.putSets(std::move(*records)));
  });
}

int dns_cache_get_rr(const dns_cache& cache, int queryType, std::string_view name, dns_answer& answer,
                     int32_t now) {
  return withKey(dns_base_type(queryType), name, [&](const dns_question& key) {
    auto entry = dns_cache_lookup(cache, key.name, key.type, now);
    if (!entry || entry->records.empty()) return ORVEL_FAILED;
    answer = dns_answer_of(queryType, {.question = key, .records = std::move(entry->records)});
    return ORVEL_OK;
  });
}

int dns_cache_get_pkt(const dns_cache& cache, int type, std::string_view name, dns_answer& answer,
                      int32_t now) {
  return withKey(type, name, [&](const dns_question& key) {
    const dns_reply reply = dns_cache_get(cache, key, now, true).reply;
    const auto packet = reply.records.empty() && !reply.denial() ? std::nullopt : dns_reply_packet(reply);
    return succeeded(packet && dns_answer_parse(DNS_PKT, key.name, *packet, answer) == DNS_OK);
  });
}

int dns_cache_forget(dns_cache& cache, int queryType, std::string_view name, int32_t now) {
  return withKey(dns_base_type(queryType), name, [&](const dns_question& key) {
    return succeeded(dns_cache_remove(cache, key, now) == DNS_OK);
  });
}

int dns_cache_contains(const dns_cache& cache, int queryType, std::string_view name, int32_t now) {
  return withKey(dns_base_type(queryType), name, [&](const dns_question& key) {
    return dns_cache_lookup(cache, key.name, key.type, now) ? ORVEL_OK : ORVEL_NO_DATA;
  });
}

int dns_cache_put_a4(dns_cache& cache, std::string_view name, uint32_t address, int32_t ttl) {
  dns_item item;
  dns_write_u32(item.data, address);
  return dns_cache_put_answer(cache, DNS_A, name, {{}, {}, ttl, {item}});
}

int dns_cache_get_a4(const dns_cache& cache, std::string_view name, uint32_t& address, int32_t& ttl) {
  dns_answer answer;
  if (dns_cache_get_rr(cache, DNS_A, name, answer) != ORVEL_OK) return ORVEL_FAILED;
  address = dns_read_u32(answer.items[0].data);
  ttl = answer.min_ttl;
  return ORVEL_OK;
}

int dns_pkt_answer_from_packet(std::string_view name, std::string_view packet, dns_answer& answer) {
  return withKey(DNS_ANY, name, [&](const dns_question& key) {
    return succeeded(packet.size() >= kDnsHeaderSize + key.name.size() + 4 &&
                     dns_answer_parse(DNS_PKT, key.name, packet, answer) == DNS_OK);
  });
}

}  // namespace Quellex
