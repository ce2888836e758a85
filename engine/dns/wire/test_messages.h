/*
 * Builds names, records and whole reply packets in wire format out of short texts. The record
 * helpers return dns_record values whose data hold uncompressed names; a TestReply gathers them by
 * section, and packet() writes the header, the question and the records in message order.
 */
#pragma once

#include <string>
#include <string_view>

#include "engine/dns/wire/answer.h"
#include "engine/dns/wire/builder.h"

// For tests: names, records and replies from short texts.
namespace Quellex {

inline dns_name wire(std::string_view text) { return dns_text_to_name(text).value(); }

inline dns_record addressRecord(std::string_view owner, std::string_view address, int32_t ttl = 60) {
  dns_record record{wire(owner), DNS_A, DNS_CLASS_IN, ttl};
  dns_write_u32(record.data, ipFromString(address));
  return record;
}

// NS, CNAME, PTR, or with numbers in front MX and SRV.
inline dns_record nameRecord(std::string_view owner, int type, std::string_view target, int32_t ttl = 60) {
  // Each byte in front is 1, so an MX preference, or each of the three SRV numbers, reads as 257.
  return {wire(owner), type, DNS_CLASS_IN, ttl, std::string(dns_layout_of(type).head, '\1') + wire(target)};
}

inline dns_record textRecord(std::string_view owner, std::string_view text) {
  // One length byte goes in front, so the text may have at most 255 bytes.
  return {wire(owner), DNS_TXT, DNS_CLASS_IN, 60, static_cast<char>(text.size()) + std::string(text)};
}

inline dns_record soaRecord(std::string_view zone, int32_t ttl = 60, uint32_t minimum = 60) {
  // Two names and five numbers suit the SOA layout, whose tail has 20 bytes.
  dns_record record{wire(zone), DNS_SOA, DNS_CLASS_IN, ttl, wire("ns.test") + wire("admin.test")};
  for (const uint32_t number : {1u, 2u, 3u, 4u, minimum}) dns_write_u32(record.data, number);
  return record;
}

// A reply as any server might write it, sound or not: nothing is checked or compressed.
struct TestReply {
  std::vector<dns_record> answer = {}, authority = {}, additional = {};
  int flags = DNS_NOERROR;

  std::string packet(const dns_question& question, uint16_t id = 0) const {
    std::string bytes;
    // The XOR sets QR for ordinary flags, so 3 becomes 0x8003. A test that puts DNS_FLAG_QR into
    // flags gets a packet without it.
    for (const size_t word :
         std::initializer_list<size_t>{id, static_cast<size_t>(flags ^ DNS_FLAG_QR), 1, answer.size(),
                                       authority.size(), additional.size()}) {
      dns_write_u16(bytes, word);
    }
    dns_write_u16(bytes += question.name, question.type);
    dns_write_u16(bytes, question.record_class);
    for (const auto* section : {&answer, &authority, &additional}) {
      for (const dns_record& record : *section) {
        dns_write_u16(bytes += record.owner, record.type);
        dns_write_u16(bytes, record.record_class);
        dns_write_u32(bytes, static_cast<uint32_t>(record.ttl));
        dns_write_u16(bytes, record.data.size());
        bytes += record.data;
      }
    }
    return bytes;
  }
};

}  // namespace Quellex
