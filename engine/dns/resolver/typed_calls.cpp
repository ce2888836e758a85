/*
 * Builds SRV requests by putting underscored labels in front of the domain's name.
 */
#include "engine/dns/resolver/typed_calls.h"

namespace Quellex {

dns_request dns_srv_request(std::optional<std::string_view> service, std::string_view protocol,
                            std::string_view domain, uint32_t flags) {
  constexpr size_t kLongestPart = 62;  // as a name
  dns_request request = dns_text_request(domain, DNS_SRV, flags);
  dns_name& name = request.question.name;
  if (!service) return request;
  // The protocol comes first since each label goes in front: _tcp.example.com, then
  // _sip._tcp.example.com. A failed append empties the name.
  for (const std::string_view text : {protocol, *service}) {
    auto part = dns_text_to_name(text);
    if (name.empty() || !part || part->size() > kLongestPart || dns_name_labels(*part) != 1) return {};
    ++part->insert(1, "_")[0];
    name = dns_name_append(*part, name).value_or("");
  }
  return request;
}

}  // namespace Quellex
