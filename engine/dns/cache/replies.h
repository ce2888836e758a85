#pragma once

#include <string_view>

#include "engine/dns/cache/cache.h"
#include "engine/dns/wire/answer.h"
#include "engine/dns/wire/time.h"

// Whole replies and answers into a cache and out of it.
namespace Quellex {

// Stores the aliases and the records, each as a set of its own, or with `denies` the word that there
// are none. So many bytes at the end of the question's name are a zone that other keys share.
void dns_cache_store_reply(dns_cache& cache, const dns_reply& reply, bool denies, size_t zoneSize,
                           int32_t now);
// Stores the name servers of the reply's authority and their addresses, and no other's.
void dns_cache_store_glue(dns_cache& cache, const dns_reply& reply, int32_t now);

// The rest takes query types and names as text, and gives the codes of the look-up service:
// ORVEL_BAD_PARAMETER for a type that it can't take, ORVEL_FAILED for whatever else went wrong or is
// not there.

// Stores what a response says to the question. ORVEL_OK also when it says nothing; DNS_E_PROTOCOL for a
// malformed alias.
int dns_cache_add_answer(dns_cache& cache, int type, std::string_view name, std::string_view packet,
                         int32_t now = dns_clock());
int dns_cache_put_answer(dns_cache& cache, int queryType, std::string_view name, const dns_answer& answer,
                         int32_t now = dns_clock());
// The records of exactly this name: no alias is followed.
int dns_cache_get_rr(const dns_cache& cache, int queryType, std::string_view name, dns_answer& answer,
                     int32_t now = dns_clock());
// A whole response, through aliases and expired entries, as an answer of type DNS_PKT.
int dns_cache_get_pkt(const dns_cache& cache, int type, std::string_view name, dns_answer& answer,
                      int32_t now = dns_clock());
int dns_cache_forget(dns_cache& cache, int queryType, std::string_view name, int32_t now = dns_clock());
// ORVEL_NO_DATA when it doesn't.
int dns_cache_contains(const dns_cache& cache, int queryType, std::string_view name,
                       int32_t now = dns_clock());

// The same for one IPv4 address. For who embeds the resolver; our programs don't call them.
int dns_cache_put_a4(dns_cache& cache, std::string_view name, uint32_t address, int32_t ttl);
int dns_cache_get_a4(const dns_cache& cache, std::string_view name, uint32_t& address, int32_t& ttl);
inline int dns_cache_forget_a4(dns_cache& cache, std::string_view name) {
  return dns_cache_forget(cache, DNS_A, name);
}
inline int dns_cache_contains_a4(const dns_cache& cache, std::string_view name) {
  return dns_cache_contains(cache, DNS_A, name);
}

// A response that has room for the name as its question, as an answer of type DNS_PKT.
int dns_pkt_answer_from_packet(std::string_view name, std::string_view packet, dns_answer& answer);

}  // namespace Quellex
