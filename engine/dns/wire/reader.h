#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/dns/wire/record.h"

// Reading messages. No byte outside the message is touched, whatever it holds.
namespace Quellex {

enum dns_section : int { DNS_QUESTION = 0, DNS_ANSWER = 1, DNS_AUTHORITY = 2, DNS_ADDITIONAL = 3 };

// The second word of a header.
enum dns_header_flag : uint16_t {
  DNS_FLAG_QR = 0x8000,
  DNS_FLAG_AA = 0x0400,
  DNS_FLAG_TC = 0x0200,
  DNS_FLAG_RD = 0x0100,
  DNS_FLAG_RA = 0x0080,
  DNS_FLAG_AD = 0x0020,
  DNS_FLAG_CD = 0x0010,
  DNS_RCODE_BITS = 0x000f,
};

struct dns_header {
  uint16_t id = 0;
  uint16_t flags = 0;
  std::array<uint16_t, 4> counts = {};  // by section

  int opcode() const { return flags >> 11 & 15; }
  int rcode() const { return flags & DNS_RCODE_BITS; }
};

// A record as it lies in a message. A question has neither TTL nor data.
struct dns_parsed_rr {
  dns_name owner;
  int type = 0;
  int record_class = 0;
  int32_t ttl = 0;
  std::string_view data;
  int section = DNS_QUESTION;
};

// Walks the records of a message in their order, the questions first.
class dns_msg_iter {
 public:
  explicit dns_msg_iter(std::string_view message);

  const dns_header& header() const { return header_; }
  // False at the end, and at the first thing that is malformed.
  bool next(dns_parsed_rr& record);
  // The same within one section; those before it are passed over.
  bool next(dns_parsed_rr& record, int section);
  bool ok() const { return in_.ok(); }

  // With its names written out; nothing when the data don't suit the type.
  std::optional<dns_record> expand(const dns_parsed_rr& record) const;

 private:
  bool reachRecord();

  std::string_view message_;
  dns_bytes in_;
  dns_header header_;
  int section_ = DNS_QUESTION;
  int left_ = 0;  // in that section
};

// ---- EDNS

inline constexpr uint16_t kDnsEdnsDo = 0x8000;

struct dns_edns_option {
  int code = 0;
  std::string_view data;
};

// What an OPT record says.
struct dns_edns {
  int version = 0;
  int payload_size = 0;
  int extended_rcode = 0;
  uint16_t flags = 0;
  std::vector<dns_edns_option> options = {};
};

// DNS_E_INVALID for another type, DNS_E_PROTOCOL for an owner that is not the root, DNS_E_UNSUPPORTED
// for a version above 0. DNS_E_FORMAT when an option is cut off: all before it is filled in.
int dns_edns_parse(dns_edns& edns, const dns_parsed_rr& record);

}  // namespace Quellex
