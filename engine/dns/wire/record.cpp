/*
 * Holds a table of where names lie in the data of each record type, and reads, rejoins and
 * compares records by it. dns_msg_get_fields() follows the layout and lets dns_msg_get_name()
 * resolve the pointers in a name; dns_rdata_fields() adds the check that the data are used up. The
 * comparisons pass no message, so they need data whose names are already written out.
 */
#include "engine/dns/wire/record.h"

namespace Quellex {
namespace {

constexpr int kMostPointers = 100;

// Types that are not set here keep the all-zero layout and so count as opaque, TXT for one.
constexpr auto kLayouts = [] {
  std::array<dns_layout, DNS_A6 + 1> layouts;
  layouts[DNS_A] = {.head = 4};
  layouts[DNS_AAAA] = layouts[DNS_A6] = {.head = 16};
  for (const int type : {2, 3, 4, 5, 7, 8, 9, 12})
    layouts[type] = {.names = 1};  // NS, CNAME, PTR and their like
  layouts[DNS_MINFO] = {.names = 2};
  layouts[DNS_SOA] = {.names = 2, .tail = 20};
  layouts[DNS_MX] = {.head = 2, .names = 1};
  layouts[DNS_SRV] = {.head = 6, .names = 1};
  return layouts;
}();

}  // namespace

dns_layout dns_layout_of(int type) {
  // The cast turns a negative type into a huge number, which gets the opaque layout like any type
  // above the table.
  return static_cast<size_t>(type) < kLayouts.size() ? kLayouts[type] : dns_layout();
}

std::string dns_fields::joined() const {
  std::string data;
  data.reserve(head.size() + names[0].size() + names[1].size() + tail.size());
  return std::move(data.append(head).append(names[0]).append(names[1]).append(tail));
}

dns_name dns_msg_get_name(std::string_view message, dns_bytes& in, size_t lowest) {
  char name[kDnsNameLimit];
  size_t size = 0;
  dns_bytes elsewhere({});
  dns_bytes* from = &in;  // the caller's reader stops behind the first pointer
  // Counting the pointers ends a ring of them, which could otherwise go round forever without
  // adding a label.
  for (int pointers = 0; pointers <= kMostPointers;) {
    const size_t length = from->u8();
    if (length >= 64) {
      // The low six bits and the next byte form the offset: C1 02 leads to 258. With an empty
      // message the size check refuses every pointer.
      const size_t offset = (length & 63) << 8 | from->u8();
      if (!from->ok() || offset < lowest || offset >= message.size()) break;
      elsewhere = dns_bytes(message.substr(offset));
      from = &elsewhere;
      ++pointers;
      continue;
    }
    const std::string_view label = from->take(length);
    if (!from->ok() || size + 1 + length > kDnsNameLimit) break;
    name[size++] = static_cast<char>(length);
    if (length == 0) return dns_name(name, size);
    size += label.copy(name + size, length);
  }
  // The failure may have come up in `elsewhere`, so the caller's reader has to be failed
  // explicitly.
  in.fail();
  return dns_name(kDnsRoot);
}

dns_fields dns_msg_get_fields(std::string_view message, dns_bytes& in, int type, size_t lowest) {
  const dns_layout layout = dns_layout_of(type);
  dns_fields fields;
  fields.head = in.take(layout.opaque() ? in.rest().size() : layout.head);
  for (size_t i = 0; i < layout.names; ++i) fields.names[i] = dns_msg_get_name(message, in, lowest);
  fields.tail = in.take(layout.tail);
  return fields;
}

std::optional<dns_fields> dns_rdata_fields(int type, std::string_view data, std::string_view message) {
  dns_bytes in(data);
  dns_fields fields = dns_msg_get_fields(message, in, type);
  if (!in.usedUp()) return std::nullopt;
  return fields;
}

std::string_view dns_record_target(const dns_record& record) {
  // The view points into record.data and lives no longer than that. Data shorter than the head
  // would make substr throw.
  const std::string_view name = std::string_view(record.data).substr(dns_layout_of(record.type).head);
  size_t end = 0;
  while (name[end] != 0) end += 1 + static_cast<uint8_t>(name[end]);
  return name.substr(0, end + 1);
}

int dns_rdata_compare(int type, std::string_view a, std::string_view b) {
  const size_t names = dns_layout_of(type).names;
  if (names == 0) return a.size() != b.size() ? (a.size() < b.size() ? -1 : 1) : a.compare(b);

  const auto left = dns_rdata_fields(type, a), right = dns_rdata_fields(type, b);
  // Data that can't be taken apart rank below data that can.
  if (!left || !right) return left ? 1 : -1;
  for (size_t i = 0; i < names; ++i) {
    if (const int order = dns_name_compare(left->names[i], right->names[i])) return order;
  }
  return left->head != right->head ? left->head.compare(right->head) : left->tail.compare(right->tail);
}

int dns_rr_compare(const dns_record& a, const dns_record& b) {
  if (const int order = dns_name_compare(a.owner, b.owner)) return order;
  if (a.record_class != b.record_class) return a.record_class - b.record_class;
  return a.type != b.type ? a.type - b.type : dns_rdata_compare(a.type, a.data, b.data);
}

}  // namespace Quellex
