/*
 * Reads a DNS message record by record and takes an OPT record apart. The constructor consumes the
 * header; next() then relies on reachRecord() to step from one section's count to the next, so
 * records come in message order through one shared reader. expand() works on a record already
 * fetched and moves nothing.
 */
#include "engine/dns/wire/reader.h"

namespace Quellex {

dns_msg_iter::dns_msg_iter(std::string_view message) : message_(message), in_(message) {
  header_.id = in_.u16();
  header_.flags = in_.u16();
  for (uint16_t& count : header_.counts) count = in_.u16();
  left_ = header_.counts[DNS_QUESTION];
}

bool dns_msg_iter::reachRecord() {
  while (left_ == 0 && section_ < DNS_ADDITIONAL) left_ = header_.counts[++section_];
  return left_ > 0 && in_.ok();
}

bool dns_msg_iter::next(dns_parsed_rr& record) {
  if (!reachRecord()) return false;
  --left_;
  const bool question = section_ == DNS_QUESTION;
  record.section = section_;
  record.owner = dns_msg_get_name(message_, in_);
  record.type = in_.u16();
  record.record_class = in_.u16();
  record.ttl = question ? 0 : static_cast<int32_t>(in_.u32());
  record.data = in_.take(question ? 0 : in_.u16());
  return in_.ok();
}

bool dns_msg_iter::next(dns_parsed_rr& record, int section) {
  // Once the wanted section is used up, reachRecord() has moved section_ on, so the loop ends
  // before a record of a later section is consumed.
  while (reachRecord() && section_ <= section && next(record)) {
    if (record.section == section) return true;
  }
  return false;
}

std::optional<dns_record> dns_msg_iter::expand(const dns_parsed_rr& record) const {
  const auto fields = dns_rdata_fields(record.type, record.data, message_);
  if (!fields) return std::nullopt;
  return dns_record{record.owner, record.type, record.record_class, record.ttl, fields->joined()};
}

int dns_edns_parse(dns_edns& edns, const dns_parsed_rr& record) {
  if (record.type != DNS_OPT) return DNS_E_INVALID;
  if (record.owner != kDnsRoot) return DNS_E_PROTOCOL;
  // The TTL serves as flags here: 0x01008000 gives extended_rcode 1, version 0 and the DO bit. The
  // masks also drop the sign bits that shifting a negative TTL brings in.
  edns = {.version = record.ttl >> 16 & 0xff,
          .payload_size = record.record_class,
          .extended_rcode = record.ttl >> 24 & 0xff,
          .flags = static_cast<uint16_t>(record.ttl & kDnsEdnsDo)};
  if (edns.version != 0) return DNS_E_UNSUPPORTED;
  for (dns_bytes in(record.data); !in.usedUp();) {
    const dns_edns_option option{.code = in.u16(), .data = in.take(in.u16())};
    if (!in.ok()) return DNS_E_FORMAT;
    edns.options.push_back(option);
  }
  return DNS_OK;
}

}  // namespace Quellex
