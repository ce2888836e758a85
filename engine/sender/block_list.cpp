// The zones of a checker and its questions.
#include "engine/sender/block_list.h"

#include <algorithm>
#include <utility>

#include "engine/base/address_text.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

bool fitsUnder(const std::string& zone, const std::string& name) {
  constexpr size_t kLongestName = 253;
  return name.size() + 1 + zone.size() <= kLongestName;
}

// Mode 1 tells the list only the domain, mode 2 the whole address.
std::string senderKey(std::string_view sender, int32_t mode) {
  const size_t at = sender.rfind('@');
  if (mode == 1 && at != sender.npos) return std::string(sender.substr(at));
  return std::string(mode == 1 || mode == 2 ? sender : "");
}

// Empty when not even the address fits into a name.
std::string packSenderRequest(sblp_request request, const std::string& zone) {
  constexpr size_t kLongestPacked = 196;
  for (std::string* const dropped : {&request.list2, &request.list1, &request.address}) {
    std::string name;
    if (sblp_pack_request(name, request) != SBLP_OK) break;
    if (name.size() <= kLongestPacked && fitsUnder(zone, name)) return name;
    dropped->clear();
  }
  return {};
}

}  // namespace

bool QXRblServer::hasOffsetInRange(int32_t low, int32_t high) const {
  return std::ranges::any_of(
      responses, [=](const auto& response) { return low <= response.second && response.second <= high; });
}

QXDnsBlockList::QXDnsBlockList(std::string_view servers, const Options& options,
                               std::string_view makersDomain)
    : options_(options), makersDomain_(lowered(makersDomain)) {
  readRblServerList(servers);
}

void QXDnsBlockList::readRblServerList(std::string_view text) {
  for (const std::string_view item : splitViews(text, ",")) {
    auto parts = splitViews(item, ":");
    parts.resize(3);
    const std::string zone = lowered(trimmed(parts[0]));
    if (zone.empty() || zone == "default") continue;  // the word stands for the maker's zones
    auto server = std::ranges::find(servers_, zone, &QXRblServer::zone);
    if (server == servers_.end()) {
      server = servers_.insert(server, {.zone = zone,
                                        .responses = {},
                                        .ofMaker = zone.ends_with('.' + makersDomain_),
                                        .packed = zone == "lbl8." + makersDomain_,
                                        .lastOctetOffset = zone.ends_with("l7." + makersDomain_)});
    }
    server->responses[std::string(isBlank(parts[1]) ? "*" : trimmed(parts[1]))] =
        isBlank(parts[2]) ? 100 : leadingInt(parts[2]);
  }
}

bool QXDnsBlockList::hasMakersServer() const { return std::ranges::any_of(servers_, &QXRblServer::ofMaker); }

void QXDnsBlockList::setServerSkipFlag(bool skip) {
  for (QXRblServer& server : servers_) server.skipFirstIp = skip && server.ofMaker;
}

QXDnsQuery& QXDnsBlockList::ask(Queries& queries, std::string_view name, const QXRblServer& server, int mode,
                                std::string tag) const {
  return queries.emplace_back(name, server.zone, mode, QXDnsQuery::a, std::move(tag), this);
}

void QXDnsBlockList::addRblQueries(const std::vector<std::string>& addresses, const IpList& lblSkip,
                                   int32_t score, Queries& queries) const {
  constexpr int32_t kAny = 100'000;
  const auto [low, high] = options_.window;
  int32_t lowest = score < high && score <= low ? low - score : -kAny;
  const int32_t highest = score >= high ? high - score : kAny;
  const size_t count = std::min(addresses.size(), static_cast<size_t>(options_.maxCount));
  for (const QXRblServer& server : servers_) {
    if (!server.hasOffsetInRange(std::exchange(lowest, 0), highest)) continue;
    for (size_t i = 0; i < count; ++i) {
      const auto number = ipv4Number(addresses[i]);
      if (!number || (i == 0 && server.skipFirstIp && !lblSkip.contains(*number))) continue;
      ask(queries, addresses[i], server, QXDnsQuery::addressList, addresses[i]);
    }
  }
}

void QXDnsBlockList::addLblQueries(const std::string& address, const IpList& lblSkip,
                                   std::string_view sender1, std::string_view sender2, int32_t sblMode,
                                   Queries& queries) const {
  const auto number = ipv4Number(address);
  if (!number) return;
  for (const QXRblServer& server : servers_) {
    if (!server.packed) {
      if (!lblSkip.contains(*number)) ask(queries, address, server, QXDnsQuery::addressList, address);
      continue;
    }
    const sblp_request request{SBLP_BL, address, senderKey(sender1, sblMode & 3),
                               senderKey(sender2, sblMode >> 2 & 3)};
    const std::string name = packSenderRequest(request, server.zone);
    if (!name.empty())
      ask(queries, name, server, QXDnsQuery::domainList, address + ':' + request.list1 + ':' + request.list2);
  }
}

void QXDnsBlockList::addDnsblQueries(const std::vector<std::string>& domains, int32_t score,
                                     Queries& queries) const {
  if (!options_.window.holds(score)) return;
  int32_t count = 0;
  for (const QXRblServer& server : servers_) {
    for (const std::string& domain : domains) {
      std::string name;
      if (server.packed) {
        if (sblp_pack_request(name, {.type = SBLP_DNSBL8, .domain = domain}) != SBLP_OK) continue;
      } else if (ipv4Number(domain)) {
        reverseLabels(name, domain);
      } else {
        name = domain;
      }
      if (!fitsUnder(server.zone, name)) continue;
      QXDnsQuery& query = ask(queries, name, server, QXDnsQuery::domainList, server.packed ? domain : name);
      if (++count > options_.maxCount) query.state = QXDnsQuery::skipped;
    }
  }
}

void QXDnsBlockList::addMsgblQuery(std::vector<sblp_digest> digests, Queries& queries) const {
  digests.resize(std::min<size_t>(digests.size(), 3));
  for (sblp_digest& digest : digests) digest.digest.resize(std::min<size_t>(digest.digest.size(), 32));
  const auto server = std::ranges::find_if(servers_, &QXRblServer::packed);
  std::string name;
  if (server == servers_.end() ||
      sblp_pack_request(name, {.type = SBLP_MSGBL, .digests = std::move(digests)}) != SBLP_OK)
    return;
  ask(queries, name, *server, QXDnsQuery::domainList, {});
}

}  // namespace Quellex
