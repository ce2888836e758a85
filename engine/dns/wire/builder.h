#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dns/wire/reader.h"

namespace Quellex {

// Writes names into a buffer, ending each with a pointer where an earlier one ends alike.
class dns_name_writer {
 public:
  // The buffer holds its first name already, at that offset. At most so many names are pointed to.
  dns_name_writer(std::string_view firstName, size_t offset, size_t capacity);

  void put_name(std::string& buffer, std::string_view name);
  void put_fields(std::string& buffer, const dns_fields& fields);
  // Takes back everything from that size on.
  void truncate(std::string& buffer, size_t size);

 private:
  struct Written {
    dns_name name;
    size_t offset;
    size_t spelt;  // its bytes in front of the pointer
  };

  std::vector<Written> written_;
  size_t capacity_;
};

inline constexpr size_t kDnsMessageLimit = 65535;

// Writes one message: the question, then the records section by section.
class dns_msg_builder {
 public:
  dns_msg_builder(const dns_question& question, uint16_t id, uint16_t flags, size_t limit = kDnsMessageLimit);

  // The bytes written. DNS_E_NOBUFS beyond the limit; DNS_E_PROTOCOL for data that don't suit the type
  // and for a record out of place: aliases lead the answer, the authority holds NS records and perhaps
  // an SOA in front. A failure changes nothing.
  int add_rr(int section, const dns_record& record);

  // A message that answers or denies something becomes a response.
  std::string close() &&;

 private:
  bool inPlace(int section, int type) const;

  dns_header header_;
  size_t limit_;
  std::string message_;
  dns_name_writer names_;
  int section_ = DNS_ANSWER;
  int aliases_ = 0;
};

// The OPT record for a message. DNS_E_UNSUPPORTED for a version above 0, DNS_E_PROTOCOL for a size,
// flag or option that it can't carry.
int dns_edns_finish(const dns_edns& edns, dns_record& record);

}  // namespace Quellex
