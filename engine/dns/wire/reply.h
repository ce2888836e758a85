#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dns/wire/reader.h"

namespace Quellex {

// What a reply says to its question, and nothing of what else it holds. Every record in it is well
// formed and of the question's class.
struct dns_reply {
  dns_question question;
  uint16_t id = 0;
  uint16_t flags = 0;
  std::vector<dns_record> aliases = {};    // the chain from the name that was asked
  std::vector<dns_record> records = {};    // of the type asked, for the name at the chain's end
  std::optional<dns_record> soa = {};      // of any zone: see denial()
  std::vector<dns_record> servers = {};    // the authority's NS records, all of one owner
  std::vector<dns_record> addresses = {};  // the additional A records
  bool leaves_zone = false;                // the chain ends where the server has no say

  int rcode() const { return flags & DNS_RCODE_BITS; }
  std::string_view final_name() const {
    return aliases.empty() ? question.name : dns_record_target(aliases.back());
  }
  // DNS_OK, DNS_E_NXDOMAIN or DNS_E_NODATA.
  int status() const {
    return rcode() == DNS_NXDOMAIN ? DNS_E_NXDOMAIN : records.empty() ? DNS_E_NODATA : DNS_OK;
  }
  // The SOA record, if there are no records and the final name lies in its zone.
  const dns_record* denial() const {
    return records.empty() && soa && dns_name_within(final_name(), soa->owner) ? &*soa : nullptr;
  }
};

// The header and the question of a datagram, by which its query is found. Only a server that could
// not read the query may leave the question out. DNS_OK or DNS_E_PROTOCOL.
int dns_parse_header(std::string_view packet, dns_header& header, std::optional<dns_question>& question);

enum class dns_verdict { sound, malformed, malformed_alias, inconsistent, alias_ring };

// Judges a packet as the reply to `reply.question`, from a server that speaks for `zone`, and fills
// in the rest. Answer records that don't belong to the question are passed over.
dns_verdict dns_check_answer(std::string_view packet, std::string_view zone, dns_reply& reply);

// The reply as a message, with its TTLs kept within bounds. Nothing when no message can hold it.
std::optional<std::string> dns_reply_packet(const dns_reply& reply, int32_t leastTtl = INT32_MIN,
                                            int32_t mostTtl = INT32_MAX);

}  // namespace Quellex
