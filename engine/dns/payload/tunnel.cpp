#include "engine/dns/payload/tunnel.h"

#include "engine/dns/payload/flat_answer.h"

namespace Quellex {
namespace {

constexpr size_t kMostQueries = 50, kLongestName = 512, kLongestPacket = 4096;

int takeSized(dns_bytes& in, size_t longest, std::string_view& bytes) {
  const size_t size = in.u32LowFirst();
  if (size > longest) return DNSTUNP_NO_ROOM;
  bytes = in.take(size);
  return in.ok() ? DNSTUNP_OK : DNSTUNP_TRUNCATED;
}

// A question never fills a payload to its last byte.
int addItem(dnstunp_payload& payload, const dnstunp_query& query, std::string_view rest) {
  std::string item;
  dns_write_u32_low_first(item, query.type);
  dns_write_sized(item, query.name);
  const size_t needed = payload.bytes.size() + item.size() + std::max<size_t>(rest.size(), 1);
  if (query.name.size() > kLongestName || needed > payload.capacity) return DNSTUNP_NO_ROOM;
  payload.bytes.append(item).append(rest);
  ++payload.count;
  return DNSTUNP_OK;
}

}  // namespace

int dnstunp_request_add_query(dnstunp_payload& request, const dnstunp_query& query) {
  if (query.name.size() > kLongestName) return DNSTUNP_MALFORMED;
  return request.count < kMostQueries ? addItem(request, query, {}) : DNSTUNP_FULL;
}

int dnstunp_request_next(dns_bytes& request, dnstunp_query& query) {
  if (request.usedUp()) return DNSTUNP_END;
  query.type = static_cast<int>(request.u32LowFirst());
  return takeSized(request, kLongestName, query.name);
}

int dnstunp_iter_next(dns_bytes& response, dnstunp_query& query, std::string_view& packet) {
  const int result = dnstunp_request_next(response, query);
  return result == DNSTUNP_OK ? takeSized(response, kLongestPacket, packet) : result;
}

int dnstunp_response_add_packet(dnstunp_payload& response, const dnstunp_query& query,
                                std::string_view packet) {
  std::string rest;
  dns_write_sized(rest, packet);
  return packet.size() > kLongestPacket ? DNSTUNP_NO_ROOM : addItem(response, query, rest);
}

int dnstunp_response_add_parsed(dnstunp_payload& response, const dnstunp_query& query,
                                const orvel_answer& answer) {
  std::string rest;
  const int result = dns_answer_record_write(rest, answer);
  return result == DNSTUNP_OK ? addItem(response, query, rest) : result;
}

int dnstunp_parsed_iter_next(dns_bytes& response, dnstunp_query& query, orvel_answer& answer) {
  const int result = dnstunp_request_next(response, query);
  return result == DNSTUNP_OK ? dns_answer_record_read(response, answer) : result;
}

}  // namespace Quellex
