#include "engine/dns/payload/flat_answer.h"

#include <initializer_list>

#include "engine/base/address_text.h"
#include "engine/dns/payload/tunnel.h"

namespace Quellex {
namespace {

constexpr size_t kPacketHeader = 8;

enum class Form { tunnel, stream };

int familyOf(const dns_layout& layout) { return layout.head == 4 ? kAddressIpv4 : kAddressIpv6; }
size_t numbersOf(const dns_layout& layout) { return layout.names > 0 ? layout.head / 2 : 0; }

void putWords(std::string& out, std::initializer_list<int64_t> words) {
  for (const int64_t word : words) dns_write_u32_low_first(out, word);
}

void putName(std::string& out, const std::string& name) { dns_write_sized(out, name + '\0'); }

std::string takeName(dns_bytes& in) {
  const std::string_view bytes = in.take(in.u32LowFirst());
  if (!bytes.empty() && bytes.back() != 0) in.fail();
  return std::string(bytes.substr(0, bytes.find('\0')));
}

std::string takeUntilZero(dns_bytes& in) {
  const std::string text(in.take(in.rest().find('\0')));
  in.take(1);
  return text;
}

// False for an address of the wrong size.
bool putItems(std::string& out, Form form, const dns_layout& layout, const dns_answer& answer) {
  for (const dns_item& item : answer.items) {
    for (size_t i = 0; i < numbersOf(layout); ++i) putWords(out, {item.numbers[i]});
    if (layout.opaque()) {
      dns_write_sized(out, item.data);
    } else if (layout.names > 0) {
      if (form == Form::stream) dns_write_u32_low_first(out, item.data.size() + 1);
      out += item.data + '\0';
    } else if (item.data.size() != layout.head) {
      return false;
    } else if (form == Form::stream) {
      out += item.data;
    } else {
      out += dns_addr_to_text(familyOf(layout), reinterpret_cast<const uint8_t*>(item.data.data())) + '\0';
    }
  }
  return true;
}

// False for a text that is no address. Every item takes bytes, so no count outlasts the reader.
bool takeItems(dns_bytes& in, Form form, const dns_layout& layout, uint32_t count, dns_answer& answer) {
  answer.items.clear();
  for (; count > 0 && in.ok(); --count) {
    dns_item& item = answer.items.emplace_back();
    for (size_t i = 0; i < numbersOf(layout); ++i) item.numbers[i] = in.u32LowFirst();
    if (layout.opaque()) {
      item.data = in.take(in.u32LowFirst());
    } else if (layout.names > 0) {
      item.data = form == Form::stream ? takeName(in) : takeUntilZero(in);
    } else if (form == Form::stream) {
      item.data = in.take(layout.head);
    } else {
      item.data.resize(layout.head);
      if (dns_text_to_addr(familyOf(layout), takeUntilZero(in),
                           reinterpret_cast<uint8_t*>(item.data.data())) != 1)
        return false;
    }
  }
  return true;
}

}  // namespace

int dns_answer_write(std::string& out, int queryType, const dns_answer& answer) {
  const int type = dns_base_type(queryType);
  if (type == 0) return DNSTUNP_MALFORMED;
  const uint32_t size = dns_answer_size(queryType, answer);
  putWords(out, {size, size});
  putName(out, answer.qname);
  putName(out, answer.cname);
  putWords(out, {answer.min_ttl, std::ssize(answer.items)});
  return putItems(out, Form::tunnel, dns_layout_of(type), answer) ? DNSTUNP_OK : DNSTUNP_NO_ROOM;
}

int dns_answer_read(dns_bytes& in, int queryType, dns_answer& answer) {
  const int type = dns_base_type(queryType);
  if (type == 0) return DNSTUNP_MALFORMED;
  in.take(8);  // the size, twice
  answer.qname = takeName(in);
  answer.cname = takeName(in);
  answer.min_ttl = static_cast<int32_t>(in.u32LowFirst());
  const bool converted = takeItems(in, Form::tunnel, dns_layout_of(type), in.u32LowFirst(), answer);
  if (!converted && in.ok() && type == DNS_AAAA) return DNSTUNP_NO_ROOM;
  return converted && in.ok() ? DNSTUNP_OK : DNSTUNP_MALFORMED;
}

int dns_answer_record_write(std::string& out, const orvel_answer& answer) {
  const bool hasRecords = answer.status == ORVEL_OK;
  putWords(out, {answer.type, answer.status, answer.source,
                 hasRecords ? dns_answer_size(answer.type, answer.answer) : 0, answer.zone});
  const int result = hasRecords ? dns_answer_write(out, answer.type, answer.answer) : DNSTUNP_OK;
  putWords(out, {answer.elapsed});
  return result;
}

int dns_answer_record_read(dns_bytes& in, orvel_answer& answer) {
  const auto word = [&in] { return static_cast<int32_t>(in.u32LowFirst()); };
  answer = {.type = word(), .status = word(), .source = word()};
  word();  // the size
  answer.zone = word();
  if (in.ok() && answer.status == ORVEL_OK) {
    if (const int result = dns_answer_read(in, answer.type, answer.answer); result != DNSTUNP_OK)
      return result;
  }
  answer.elapsed = word();
  return in.ok() ? DNSTUNP_OK : DNSTUNP_NO_ROOM;
}

int orvel_rr_write(std::string& out, int queryType, const dns_answer& answer) {
  const int type = dns_base_type(queryType);
  if (type == 0 && (queryType != DNS_PKT || answer.items.size() != 1)) return ORVEL_FAILED;
  putWords(out, {dns_answer_size(queryType, answer)});
  if (queryType == DNS_PKT) {
    out += answer.items[0].data;
    return ORVEL_OK;
  }
  putWords(out, {std::ssize(answer.items), answer.min_ttl});
  if (!putItems(out, Form::stream, dns_layout_of(type), answer)) return ORVEL_BAD_PARAMETER;
  putName(out, answer.cname);
  putName(out, answer.qname);
  return ORVEL_OK;
}

int orvel_rr_read(dns_bytes& in, int queryType, dns_answer& answer) {
  const int type = dns_base_type(queryType);
  if (type == 0 && queryType != DNS_PKT) return ORVEL_FAILED;
  const size_t size = in.u32LowFirst();
  if (queryType == DNS_PKT) {
    answer = {{}, {}, 0, {{std::string(in.take(size - kPacketHeader))}}};
    return in.ok() ? ORVEL_OK : ORVEL_FILE_ERROR;
  }
  const uint32_t count = in.u32LowFirst();
  answer.min_ttl = static_cast<int32_t>(in.u32LowFirst());
  takeItems(in, Form::stream, dns_layout_of(type), count, answer);
  answer.cname = takeName(in);
  answer.qname = takeName(in);
  return in.ok() ? ORVEL_OK : ORVEL_FILE_ERROR;
}

}  // namespace Quellex
