#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dns/wire/reply.h"

namespace Quellex {

// One record of an answer.
struct dns_item {
  // The bytes of an address, a name as text, the strings of a TXT record joined (DNS_ETXT: with their
  // length bytes), or the whole message (DNS_PKT).
  std::string data;
  // MX: preference. SRV: priority, weight, port. SOA: serial, refresh, retry, expire, minimum.
  std::array<uint32_t, 5> numbers = {};
  std::string mailbox = {};  // SOA only

  bool operator==(const dns_item&) const = default;
};

// The records that answer one question, in the form that callers read.
struct dns_answer {
  std::string cname;    // their owner: the name that was asked, or where its aliases lead
  std::string qname;    // the name that was asked
  int32_t min_ttl = 0;  // of the records and the aliases
  std::vector<dns_item> items;

  bool operator==(const dns_answer&) const = default;
};

// The record type that a query type asks for; 0 unless its answer is a list of such records.
int dns_base_type(int queryType);
// Whether dns_answer_parse knows the query type: those with a base type, DNS_SOA and DNS_PKT.
bool dns_has_parser(int queryType);

// The answer that a reply gives, for a query type that has a base type.
dns_answer dns_answer_of(int queryType, const dns_reply& reply);

// The same from a message. For DNS_SOA it is the authority's record for a zone above the name, else
// that of the answer. DNS_OK, DNS_E_NODATA, DNS_E_PROTOCOL, or DNS_E_INVALID for a type without parser.
int dns_answer_parse(int queryType, std::string_view name, std::string_view packet, dns_answer& answer);

// The way back, all under one owner. Nothing when an item doesn't suit the type.
std::optional<std::vector<dns_record>> dns_answer_records(int queryType, std::string_view owner,
                                                          const dns_answer& answer);

// The bytes that the answer takes as one block with pointers of 32 bits, which its flat forms state.
uint32_t dns_answer_size(int queryType, const dns_answer& answer);

// What the look-up service knows of one question under one zone.
struct orvel_answer {
  enum Source : int { cache = 1, expired_cache = 2, servers = 3 };

  int type = 0;               // the query type, or DNS_PKT
  int status = ORVEL_FAILED;  // ORVEL_OK with records, else why there are none
  int source = servers;
  int zone = 0;  // in the zones map
  dns_answer answer = {};
  int32_t elapsed = 0;  // milliseconds

  bool operator==(const orvel_answer&) const = default;
};

// A response that gives this answer for the name; any status but ORVEL_OK becomes NXDOMAIN.
std::optional<std::string> dns_answer_to_packet(const orvel_answer& answer, std::string_view name);

}  // namespace Quellex
