#include "engine/message/reading/origin_writer.h"

#include <algorithm>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/zendo/text/address.h"

namespace Quellex {
namespace {

// No mail takes more steps; a forged header may name thousands.
constexpr size_t kMostHosts = usualOrSmall(50, 3);

// The host that a text names; its address is empty when it is no host of the Internet.
SendingHost publicHost(std::string_view text) {
  text = stripBrackets(trimmed(text));
  zendo_ipv4 ipv4;
  if (zendo_ipv4_from_text(text, ipv4)) {
    if (zendo_ipv4_is_special(ipv4)) return {};
    const uint32_t number = uint32_t{ipv4[0]} << 24 | ipv4[1] << 16 | ipv4[2] << 8 | ipv4[3];
    return {zendo_ipv4_to_text(ipv4), number};
  }
  zendo_ipv6 ipv6;
  if (text.empty() || zendo_ipv6_parse(text, ipv6) != text.size() || zendo_ipv6_is_special(ipv6)) return {};
  return {zendo_ipv6_to_text(ipv6)};
}

}  // namespace

void OriginWriter::seeInHeader(const zendo_token& token) {
  const bool inEnvelope = record_.headers.empty();
  const bool isAddress = token.code == ZENDO_SENDER_IP || token.code == ZENDO_SENDER_IP6 ||
                         token.code == ZENDO_IP || token.code == ZENDO_IP6;
  if (isAddress && (inEnvelope || equalNoCase(record_.headers.back().name, "Received"))) {
    addHost(token.text);
  } else if (inEnvelope) {
    seeInEnvelope(token);
  }
}

void OriginWriter::seeInEnvelope(const zendo_token& token) {
  Envelope& envelope = record_.envelope;
  if (token.code == ZENDO_HELO) {
    envelope.helo = token.text;
    if (!zendo_normalise_host(envelope.helo)) envelope.helo.clear();
  } else if (token.code == ZENDO_SMTPFROMEMAIL) {
    if (!std::exchange(senderNamed_, true) && token.text != "<>") envelope.sender = token.text;
  } else if (token.code == ZENDO_RCPTTOEMAIL || token.code == ZENDO_RCPTTOUSER) {
    if (envelope.recipient.empty()) envelope.recipient = token.text;
  }
}

void OriginWriter::addHost(std::string_view address) {
  SendingHost host = publicHost(address);
  auto& hosts = record_.sendingHosts;
  if (host.address.empty() || hosts.size() == kMostHosts) return;
  host.field = static_cast<int>(record_.headers.size()) - 1;
  const auto known = std::ranges::find(hosts, host.address, &SendingHost::address);
  if (known == hosts.end()) {
    hosts.push_back(std::move(host));
  } else if (known->field < 0 && record_.envelope.helo.empty()) {
    known->field = host.field;
  }
}

void OriginWriter::addLink(const zendo_token& token, uint16_t part) {
  Link link{std::string(token.text), std::string(token.raw), part};
  toLower(link.host);
  // A name of no public registry still has the dot that may end each.
  for (std::string* name : {&link.domain, &link.host})
    if (name->ends_with('.')) name->pop_back();
  if (token.code != ZENDO_DOMAIN || !link.host.ends_with(link.domain)) link.host = link.domain;
  record_.links.push_back(std::move(link));
}

void OriginWriter::finish() {
  const std::string* path = senderNamed_ ? nullptr : record_.header("Return-Path");
  if (!path) return;
  std::string_view address = *path;
  address.remove_prefix(address.find('<') + 1);
  address = trimmed(address.substr(0, address.rfind('>')));
  if (address.find('@') != std::string_view::npos) record_.envelope.sender = address;
}

}  // namespace Quellex
