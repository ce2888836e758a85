#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/dns/wire/bytes.h"
#include "engine/dns/wire/codes.h"
#include "engine/dns/wire/name.h"

namespace Quellex {

inline constexpr size_t kDnsHeaderSize = 12;

struct dns_question {
  dns_name name;
  int type = 0;
  int record_class = DNS_CLASS_IN;
};

inline bool dns_question_equal(const dns_question& a, const dns_question& b) {
  return a.type == b.type && a.record_class == b.record_class && dns_name_equal(a.name, b.name);
}

// A record that stands by itself: the names in its data are written out.
struct dns_record {
  dns_name owner;
  int type = 0;
  int record_class = DNS_CLASS_IN;
  int32_t ttl = 0;
  std::string data = {};

  bool operator==(const dns_record&) const = default;
};

// What the data of a record type consists of, in this order. All zero: bytes of any number that
// hold no name.
struct dns_layout {
  size_t head = 0;  // bytes: an address, or numbers of 16 bits in front of a name
  size_t names = 0;
  size_t tail = 0;  // bytes: numbers of 32 bits

  bool opaque() const { return head == 0 && names == 0; }
};
dns_layout dns_layout_of(int type);

// The data of one record, taken apart. Opaque data are all head.
struct dns_fields {
  std::string_view head;
  std::array<dns_name, 2> names;  // empty where the type has none
  std::string_view tail;

  std::string joined() const;
};

// Reads a name whose pointers count from the start of `message` and lead to `lowest` or behind.
// Without a message no pointer is allowed. A malformed name fails the reader.
dns_name dns_msg_get_name(std::string_view message, dns_bytes& in, size_t lowest = kDnsHeaderSize);
// The same for all the fields of a type. Opaque data take what is left.
dns_fields dns_msg_get_fields(std::string_view message, dns_bytes& in, int type,
                              size_t lowest = kDnsHeaderSize);
// Nothing unless the fields fill the data exactly.
std::optional<dns_fields> dns_rdata_fields(int type, std::string_view data, std::string_view message = {});

// The first name in the data of a well-formed record whose type has one.
std::string_view dns_record_target(const dns_record& record);

// Below, at or above 0. Data order by their names, then their numbers; opaque ones by their length,
// then their bytes. Records order by owner, class, type and data.
int dns_rdata_compare(int type, std::string_view a, std::string_view b);
int dns_rr_compare(const dns_record& a, const dns_record& b);

}  // namespace Quellex
