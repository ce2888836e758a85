/*
 * Turns typed questions into requests for the resolver. A call first builds its dns_request, from
 * text with dns_text_request or one of the two builders here, or straight from an address for
 * reverse look-ups. The dns_ask_ form hands it to dns_submit with a callback and returns the
 * handle, while the dns_lookup_ form gives the same request to dns_resolve_wait and returns the
 * outcome. Nothing is kept here between calls.
 */
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "engine/dns/resolver/resolver.h"

// One pair of calls for each type of answer: dns_ask_ submits, dns_lookup_ waits for the outcome.
// For who embeds the resolver: of our programs only dnsask calls one of them.
namespace Quellex {

// "_service._protocol.domain", or the domain alone. What makes no name is refused when it is submitted.
dns_request dns_srv_request(std::optional<std::string_view> service, std::string_view protocol,
                            std::string_view domain, uint32_t flags);
// The question keeps the given type and the parser alone is exchanged for DNS_PKT, after
// dns_text_request has made the whole request.
inline dns_request dns_packet_request(std::string_view name, int type, uint32_t flags) {
  dns_request request = dns_text_request(name, type, flags);
  request.parser = DNS_PKT;
  return request;
}

inline dns_handle dns_ask_addr4(dns_ctx& ctx, std::string_view name, uint32_t flags, dns_callback done) {
  return dns_submit(ctx, dns_text_request(name, DNS_A, flags), std::move(done));
}
inline dns_handle dns_ask_addr6(dns_ctx& ctx, std::string_view name, uint32_t flags, dns_callback done) {
  return dns_submit(ctx, dns_text_request(name, DNS_AAAA, flags), std::move(done));
}
inline dns_handle dns_ask_ns(dns_ctx& ctx, std::string_view name, uint32_t flags, dns_callback done) {
  return dns_submit(ctx, dns_text_request(name, DNS_NS, flags), std::move(done));
}
inline dns_handle dns_ask_cname(dns_ctx& ctx, std::string_view name, uint32_t flags, dns_callback done) {
  return dns_submit(ctx, dns_text_request(name, DNS_CNAME, flags), std::move(done));
}
inline dns_handle dns_ask_mx(dns_ctx& ctx, std::string_view name, uint32_t flags, dns_callback done) {
  return dns_submit(ctx, dns_text_request(name, DNS_MX, flags), std::move(done));
}
// Unlike the address calls this one takes a class, passed on as the last argument of
// dns_text_request. It stands before the flags here and after them there.
inline dns_handle dns_ask_txt(dns_ctx& ctx, std::string_view name, int recordClass, uint32_t flags,
                              dns_callback done) {
  return dns_submit(ctx, dns_text_request(name, DNS_TXT, flags, recordClass), std::move(done));
}
inline dns_handle dns_ask_rawtxt(dns_ctx& ctx, std::string_view name, int recordClass, uint32_t flags,
                                 dns_callback done) {
  return dns_submit(ctx, dns_text_request(name, DNS_ETXT, flags, recordClass), std::move(done));
}
inline dns_handle dns_ask_packet(dns_ctx& ctx, std::string_view name, int type, uint32_t flags,
                                 dns_callback done) {
  return dns_submit(ctx, dns_packet_request(name, type, flags), std::move(done));
}
// Without a service the protocol is not looked at and the domain is asked for as it stands. A
// service or protocol of two labels, such as a.b, makes an empty request.
inline dns_handle dns_ask_srv(dns_ctx& ctx, std::optional<std::string_view> service,
                              std::string_view protocol, std::string_view domain, uint32_t flags,
                              dns_callback done) {
  return dns_submit(ctx, dns_srv_request(service, protocol, domain, flags), std::move(done));
}
inline dns_handle dns_ask_rev4(dns_ctx& ctx, uint32_t address, dns_callback done) {
  return dns_submit(ctx, {{*dns_ipv4_reverse_name(address), DNS_PTR}, DNS_PTR}, std::move(done));
}
inline dns_handle dns_ask_rev6(dns_ctx& ctx, std::span<const uint8_t, 16> address, dns_callback done) {
  return dns_submit(ctx, {{*dns_ipv6_reverse_name(address), DNS_PTR}, DNS_PTR}, std::move(done));
}

inline dns_outcome dns_lookup_addr4(dns_ctx& ctx, std::string_view name, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_text_request(name, DNS_A, flags));
}
inline dns_outcome dns_lookup_addr6(dns_ctx& ctx, std::string_view name, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_text_request(name, DNS_AAAA, flags));
}
inline dns_outcome dns_lookup_ns(dns_ctx& ctx, std::string_view name, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_text_request(name, DNS_NS, flags));
}
inline dns_outcome dns_lookup_cname(dns_ctx& ctx, std::string_view name, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_text_request(name, DNS_CNAME, flags));
}
inline dns_outcome dns_lookup_mx(dns_ctx& ctx, std::string_view name, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_text_request(name, DNS_MX, flags));
}
// With the class in third place, a single number after the name is the class: dns_lookup_txt(ctx,
// name, 3) asks in class 3 with flags 0.
inline dns_outcome dns_lookup_txt(dns_ctx& ctx, std::string_view name, int recordClass, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_text_request(name, DNS_TXT, flags, recordClass));
}
inline dns_outcome dns_lookup_rawtxt(dns_ctx& ctx, std::string_view name, int recordClass,
                                     uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_text_request(name, DNS_ETXT, flags, recordClass));
}
inline dns_outcome dns_lookup_packet(dns_ctx& ctx, std::string_view name, int type, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_packet_request(name, type, flags));
}
inline dns_outcome dns_lookup_srv(dns_ctx& ctx, std::optional<std::string_view> service,
                                  std::string_view protocol, std::string_view domain, uint32_t flags = 0) {
  return dns_resolve_wait(ctx, dns_srv_request(service, protocol, domain, flags));
}
inline dns_outcome dns_lookup_rev4(dns_ctx& ctx, uint32_t address) {
  return dns_resolve_wait(ctx, {{*dns_ipv4_reverse_name(address), DNS_PTR}, DNS_PTR});
}
// The span's fixed extent makes a 4 byte array fail to compile here instead of giving a wrong
// name.
inline dns_outcome dns_lookup_rev6(dns_ctx& ctx, std::span<const uint8_t, 16> address) {
  return dns_resolve_wait(ctx, {{*dns_ipv6_reverse_name(address), DNS_PTR}, DNS_PTR});
}

}  // namespace Quellex
