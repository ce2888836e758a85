#include "engine/dns/wire/builder.h"

#include <algorithm>

namespace Quellex {
namespace {

constexpr size_t kHighestTarget = 0x3fff;
constexpr size_t kMessageNames = 128;

void overwrite16(std::string& bytes, size_t at, size_t number) {
  bytes[at] = static_cast<char>(number >> 8);
  bytes[at + 1] = static_cast<char>(number);
}

}  // namespace

dns_name_writer::dns_name_writer(std::string_view firstName, size_t offset, size_t capacity)
    : written_{{dns_name(firstName), offset, firstName.size() - 1}}, capacity_(capacity) {}

void dns_name_writer::put_name(std::string& buffer, std::string_view name) {
  size_t shared = 0, target = 0;
  for (const Written& earlier : written_) {
    for (std::string_view end = earlier.name; end.size() > shared; end = dns_name_next(end)) {
      const size_t at = earlier.name.size() - end.size();
      if (at >= earlier.spelt || earlier.offset + at > kHighestTarget) break;
      if (!dns_name_within(name, end)) continue;
      shared = end.size();
      target = earlier.offset + at;
    }
  }

  const size_t spelt = name.size() - shared;
  if (shared > 0 && spelt > 0 && written_.size() < capacity_)
    written_.push_back({dns_name(name), buffer.size(), spelt});
  buffer += name.substr(0, spelt);
  if (shared > 0) dns_write_u16(buffer, 0xc000 | target);
}

void dns_name_writer::put_fields(std::string& buffer, const dns_fields& fields) {
  buffer += fields.head;
  for (const dns_name& name : fields.names) {
    if (!name.empty()) put_name(buffer, name);
  }
  buffer += fields.tail;
}

void dns_name_writer::truncate(std::string& buffer, size_t size) {
  buffer.resize(size);
  std::erase_if(written_, [size](const Written& name) { return name.offset >= size; });
}

dns_msg_builder::dns_msg_builder(const dns_question& question, uint16_t id, uint16_t flags, size_t limit)
    : header_{id, flags, {1}},
      limit_(std::min(limit, kDnsMessageLimit)),
      names_(question.name, kDnsHeaderSize, kMessageNames) {
  message_.reserve(512);
  message_.resize(kDnsHeaderSize);
  message_ += question.name;
  dns_write_u16(message_, question.type);
  dns_write_u16(message_, question.record_class);
}

bool dns_msg_builder::inPlace(int section, int type) const {
  if (section < section_) return false;
  if (section == DNS_ANSWER) return type != DNS_CNAME || header_.counts[DNS_ANSWER] == aliases_;
  if (section == DNS_AUTHORITY)
    return type == DNS_NS || (type == DNS_SOA && header_.counts[DNS_AUTHORITY] == 0);
  return section == DNS_ADDITIONAL;
}

int dns_msg_builder::add_rr(int section, const dns_record& record) {
  const auto fields = dns_layout_of(record.type).names == 0 ? dns_fields{record.data, {}, {}}
                                                            : dns_rdata_fields(record.type, record.data);
  if (!fields || !inPlace(section, record.type)) return DNS_E_PROTOCOL;

  const size_t start = message_.size();
  names_.put_name(message_, record.owner);
  dns_write_u16(message_, record.type);
  dns_write_u16(message_, record.record_class);
  dns_write_u32(message_, static_cast<uint32_t>(record.ttl));
  dns_write_u16(message_, 0);
  const size_t data = message_.size();
  names_.put_fields(message_, *fields);
  if (message_.size() > limit_) {
    names_.truncate(message_, start);
    return DNS_E_NOBUFS;
  }
  overwrite16(message_, data - 2, message_.size() - data);

  section_ = section;
  ++header_.counts[section];
  if (section == DNS_ANSWER && record.type == DNS_CNAME) ++aliases_;
  return static_cast<int>(message_.size() - start);
}

std::string dns_msg_builder::close() && {
  const bool response =
      header_.counts[DNS_ANSWER] > 0 || header_.counts[DNS_AUTHORITY] > 0 || header_.rcode() == DNS_NXDOMAIN;
  overwrite16(message_, 0, header_.id);
  overwrite16(message_, 2, header_.flags | (response ? DNS_FLAG_QR : 0));
  for (size_t i = 0; i < header_.counts.size(); ++i) overwrite16(message_, 4 + 2 * i, header_.counts[i]);
  return std::move(message_);
}

int dns_edns_finish(const dns_edns& edns, dns_record& record) {
  if (edns.version != 0) return DNS_E_UNSUPPORTED;
  if (edns.payload_size > 0xffff || (edns.flags & ~kDnsEdnsDo) != 0) return DNS_E_PROTOCOL;
  const uint32_t ttl = static_cast<uint32_t>(edns.extended_rcode) << 24 | edns.flags;
  record = {dns_name(kDnsRoot), DNS_OPT, edns.payload_size, static_cast<int32_t>(ttl)};
  for (const dns_edns_option& option : edns.options) {
    if (option.data.size() > 0xffff) return DNS_E_PROTOCOL;
    dns_write_u16(record.data, option.code);
    dns_write_u16(record.data, option.data.size());
    record.data += option.data;
  }
  return DNS_OK;
}

}  // namespace Quellex
