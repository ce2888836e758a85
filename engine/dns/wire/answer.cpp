#include "engine/dns/wire/answer.h"

#include <algorithm>

namespace Quellex {
namespace {

constexpr size_t kLongestString = 255;

struct BaseType {
  int queryType, recordType;
};

constexpr BaseType kBaseTypes[] = {
    {DNS_A, DNS_A},        {BL_IP, DNS_A},      {BL_DOM, DNS_A},   {DNS_TXT, DNS_TXT}, {BL_IP_TXT, DNS_TXT},
    {BL_DOM_TXT, DNS_TXT}, {DNS_ETXT, DNS_TXT}, {DNS_NS, DNS_NS},  {BL_NS, DNS_NS},    {DNS_CNAME, DNS_CNAME},
    {BL_CNAME, DNS_CNAME}, {DNS_PTR, DNS_PTR},  {DNS_MX, DNS_MX},  {BL_MX, DNS_MX},    {DNS_AAAA, DNS_AAAA},
    {BL_A6, DNS_AAAA},     {DNS_SRV, DNS_SRV},  {BL_SRV, DNS_SRV},
};

dns_item itemOf(int queryType, const dns_record& record) {
  dns_item item;
  if (record.type == DNS_TXT && queryType != DNS_ETXT) {
    for (dns_bytes in(record.data); !in.rest().empty();) item.data += in.counted();
    return item;
  }
  if (dns_layout_of(record.type).names == 0) return {record.data};

  const dns_fields fields = dns_rdata_fields(record.type, record.data).value();
  item.data = dns_name_to_text(fields.names[0]);
  item.mailbox = dns_name_to_text(fields.names[1]);
  auto number = item.numbers.begin();
  for (dns_bytes in(fields.head); !in.usedUp();) *number++ = in.u16();
  for (dns_bytes in(fields.tail); !in.usedUp();) *number++ = in.u32();
  return item;
}

std::string stringsOf(std::string_view text) {
  std::string data;
  for (size_t at = 0; at <= text.size(); at += kLongestString) {
    const std::string_view piece = text.substr(at, kLongestString);
    (data += static_cast<char>(piece.size())) += piece;
  }
  return data;
}

std::optional<std::string> dataOf(int queryType, const dns_item& item) {
  const dns_layout layout = dns_layout_of(dns_base_type(queryType));
  if (layout.opaque()) return queryType == DNS_ETXT ? item.data : stringsOf(item.data);
  if (layout.names == 0) return item.data.size() == layout.head ? std::optional(item.data) : std::nullopt;

  const auto name = dns_text_to_name(item.data);
  if (!name) return std::nullopt;
  std::string data;
  for (size_t i = 0; i < layout.head / 2; ++i) dns_write_u16(data, item.numbers[i]);
  return data + *name;
}

}  // namespace

int dns_base_type(int queryType) {
  const auto found = std::ranges::find(kBaseTypes, queryType, &BaseType::queryType);
  return found == std::end(kBaseTypes) ? 0 : found->recordType;
}

bool dns_has_parser(int queryType) {
  return dns_base_type(queryType) != 0 || queryType == DNS_SOA || queryType == DNS_PKT;
}

dns_answer dns_answer_of(int queryType, const dns_reply& reply) {
  dns_answer answer;
  answer.qname = dns_name_to_text(reply.question.name);
  answer.cname = reply.aliases.empty() ? answer.qname : dns_name_to_text(reply.final_name());
  answer.min_ttl = INT32_MAX;
  for (const dns_record& alias : reply.aliases) answer.min_ttl = std::min(answer.min_ttl, alias.ttl);
  answer.items.reserve(reply.records.size());
  for (const dns_record& record : reply.records) {
    answer.min_ttl = std::min(answer.min_ttl, record.ttl);
    answer.items.push_back(itemOf(queryType, record));
  }
  return answer;
}

int dns_answer_parse(int queryType, std::string_view name, std::string_view packet, dns_answer& answer) {
  if (!dns_has_parser(queryType)) return DNS_E_INVALID;
  if (queryType == DNS_PKT) {
    answer = {{}, {}, 0, {{std::string(packet)}}};
    return DNS_OK;
  }
  dns_reply reply{{dns_name(name), queryType == DNS_SOA ? DNS_SOA : dns_base_type(queryType)}};
  if (dns_check_answer(packet, kDnsRoot, reply) != dns_verdict::sound) return DNS_E_PROTOCOL;
  if (const dns_record* soa = queryType == DNS_SOA ? reply.denial() : nullptr) reply.records = {*soa};
  if (reply.records.empty()) return DNS_E_NODATA;
  answer = dns_answer_of(queryType, reply);
  if (queryType == DNS_SOA) answer.cname = dns_name_to_text(reply.records[0].owner);
  return DNS_OK;
}

std::optional<std::vector<dns_record>> dns_answer_records(int queryType, std::string_view owner,
                                                          const dns_answer& answer) {
  const int type = dns_base_type(queryType);
  if (type == 0) return std::nullopt;
  std::vector<dns_record> records;
  for (const dns_item& item : answer.items) {
    auto data = dataOf(queryType, item);
    if (!data) return std::nullopt;
    records.push_back({dns_name(owner), type, DNS_CLASS_IN, answer.min_ttl, std::move(*data)});
  }
  return records;
}

uint32_t dns_answer_size(int queryType, const dns_answer& answer) {
  constexpr size_t kWord = 4, kHeader = 7 * kWord;
  const dns_layout layout = dns_layout_of(dns_base_type(queryType));
  size_t size = kHeader + answer.cname.size() + 1;
  if (answer.qname != answer.cname) size += answer.qname.size() + 1;
  size_t eachItem = 0;  // an address is all data
  if (layout.names > 0) eachItem = (layout.head / 2 + 1) * kWord + 1;
  if (layout.opaque()) eachItem = 2 * kWord + (queryType == DNS_ETXT ? 0 : 1);
  if (queryType == DNS_PKT) size = 0, eachItem = 2 * kWord;
  for (const dns_item& item : answer.items) size += eachItem + item.data.size();
  return static_cast<uint32_t>(size);
}

std::optional<std::string> dns_answer_to_packet(const orvel_answer& answer, std::string_view name) {
  const auto owner = dns_text_to_name(name);
  if (!owner) return std::nullopt;
  const bool exists = answer.status == ORVEL_OK;
  auto records = dns_answer_records(answer.type, *owner, exists ? answer.answer : dns_answer());
  if (!records) return std::nullopt;
  return dns_reply_packet({.question = {*owner, dns_base_type(answer.type)},
                           .flags = static_cast<uint16_t>(exists ? DNS_NOERROR : DNS_NXDOMAIN),
                           .records = std::move(*records)});
}

}  // namespace Quellex
