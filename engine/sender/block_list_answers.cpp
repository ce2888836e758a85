// What a checker makes of its answers.
#include <algorithm>

#include "engine/base/address_text.h"
#include "engine/base/text.h"
#include "engine/sender/block_list.h"
#include "engine/sender/lists/country_table.h"

namespace Quellex {
namespace {

// Octet 1 is 2, the bit that readDomainFlags takes for an unknown domain. The last octet is 100,
// which the last-octet rule turns into offset 0.
constexpr uint32_t kProbeAnswer = 0x7f020064;  // 127.2.0.100: a domain that the list has never seen
// Up to 2147 offsets of this size can be added before an int32_t overflows.
constexpr int32_t kMostOffset = 1'000'000;     // so that sums stay within their type

uint8_t octet(uint32_t address, int index) { return static_cast<uint8_t>(address >> (24 - 8 * index)); }

// How lists refuse a question, such as one through a public resolver; and what a name server makes up.
bool isRefusal(uint32_t address) {
  return address >> 24 != 127 || address >> 8 == 0x7fffff || address == 0x7f000001 || address == 0x7f0001ff;
}

using OffsetRule = std::optional<int32_t> (*)(const QXRblServer&, uint32_t);

// No entry gives nullopt, which is not the same as an entry of 0: the first lets the caller try
// its next rule, the second settles the offset.
std::optional<int32_t> namedOffset(const QXRblServer& server, const std::string& response) {
  const auto found = server.responses.find(response);
  if (found == server.responses.end()) return {};
  return std::clamp(found->second, -kMostOffset, kMostOffset);
}

// The entry "*" matches whatever has no entry of its own, so refusals are kept from it; otherwise
// a refused question would count as a listing. Servers with ofMaker set are exempt.
std::optional<int32_t> wildcardOffset(const QXRblServer& server, uint32_t address) {
  return server.ofMaker || !isRefusal(address) ? namedOffset(server, "*") : std::nullopt;
}

std::optional<int32_t> responseOffset(const QXRblServer& server, uint32_t address) {
  if (server.lastOctetOffset) return octet(address, 3) - 100;
  const auto named = namedOffset(server, ipToString(address));
  return named ? named : wildcardOffset(server, address);
}

// Unlike in responseOffset, an exact entry here beats lastOctetOffset.
std::optional<int32_t> dnsblResponseOffset(const QXRblServer& server, uint32_t address) {
  if (const auto named = namedOffset(server, ipToString(address))) return named;
  if (server.lastOctetOffset) return octet(address, 3) - 100;
  const auto any = wildcardOffset(server, address);
  return any && address >> 8 == 0x7f0001 ? octet(address, 3) & 127 : any;
}

struct Listing {
  uint32_t address;
  int32_t offset;
};

// The address of an answer that counts most. An answer that only refuses is noted as none.
std::optional<Listing> listingOf(std::span<const uint32_t> addresses, const QXRblServer& server,
                                 OffsetRule offsetOf, ListVerdict& verdict) {
  std::optional<Listing> best;
  for (const uint32_t address : addresses) {
    const auto offset = address == UINT32_MAX ? std::nullopt : offsetOf(server, address);
    if (offset && (!best || std::pair(*offset, best->address) > std::pair(best->offset, address)))
      best = {address, *offset};
  }
  // One usable address outweighs any refusals beside it. An empty answer is no refusal, so it
  // notes nothing.
  if (!best && std::ranges::any_of(addresses, isRefusal)) verdict.addUnanswered(server.zone);
  verdict.evaluated |= best.has_value();
  return best;
}

ListVerdict::Hit hitOf(const QXDnsQuery& query, const Listing& listing) {
  return {query.tag + '-' + query.zone + '-' + ipToString(listing.address), listing.offset};
}

// Octets without a country, and those that map to "00", add nothing. Repeated countries are kept.
void addCountry(ListVerdict& verdict, int byte) {
  const std::string_view country = countryForOctet(static_cast<unsigned>(byte));
  if (!country.empty() && country != "00") verdict.countries.emplace_back(country);
}

// ---- The packed list

int32_t offsetOfByte(int byte) { return byte <= 200 ? byte - 100 : 0; }

// None when the list told its status in place of a verdict.
std::vector<sblp_answer> itemsOf(const QXDnsQuery& query) {
  std::vector<sblp_answer> items;
  // At most four addresses are unpacked; any further ones are ignored.
  const auto records = std::span(query.addresses).first(std::min<size_t>(query.addresses.size(), 4));
  // Clearing drops items that were unpacked before the failure, so callers see either a full
  // result or none.
  if (sblp_unpack_response(items, records) != SBLP_OK) items.clear();
  return items;
}

// A sum of 0 leaves no hit, even when items were read; `evaluated` tells that case from silence.
void addPackedHit(ListVerdict& verdict, const QXDnsQuery& query, int32_t offset) {
  if (offset != 0) verdict.hits.push_back({query.tag + '.' + query.zone + '-' + query.answerText, offset});
}

// Adds up the offsets of one answer into a single hit. For an authenticated sender a positive
// offset from an item of kind 0 is cut to 0, while a negative one stays: byte 150 gives 0 and byte
// 60 gives -40. Items of kind 1 count in full either way.
void readSenderItems(const QXDnsQuery& query, bool authenticated, ListVerdict& verdict) {
  constexpr int kAuthentication[] = {0, 1, 2, 3, 6, 4, 5, 6};
  const auto items = itemsOf(query);
  if (query.addresses.size() > 1 || !items.empty())
    verdict.shapes.push_back({query.addresses, query.addresses.size() == 2});
  int32_t sum = 0;
  for (const auto& [kind, slot] : items) {
    verdict.evaluated = true;
    if (kind == 1) sum += offsetOfByte(slot[1]) + offsetOfByte(slot[5]);
    if (kind != 0) continue;
    // Plain assignment here and on the next line means that the last item of kind 0 wins, across
    // queries too. The flags set with |= stay set once any item has set them.
    verdict.authentication = kAuthentication[slot[6]];
    verdict.verdictFlag = slot[4] != 0;
    verdict.digestWanted |= slot[3] != 0;
    verdict.listFlag |= slot[7] != 0;
    addCountry(verdict, slot[8]);
    sum += authenticated ? std::min(offsetOfByte(slot[9]), 0) : offsetOfByte(slot[9]);
  }
  addPackedHit(verdict, query, sum);
}

// Items of other kinds are passed over and don't mark the verdict as evaluated.
void readDomainItems(const QXDnsQuery& query, ListVerdict& verdict) {
  int32_t sum = 0;
  for (const auto& [kind, slot] : itemsOf(query)) {
    if (kind != 2) continue;
    verdict.evaluated = true;
    verdict.digestWanted |= slot[2] != 0;
    if (slot[5] != 0) verdict.pinkDomains.push_back(query.tag);
    addCountry(verdict, slot[6]);
    sum += offsetOfByte(slot[7]);
  }
  addPackedHit(verdict, query, sum);
}

// ---- Lists of domains

// The maker's list says more in the second and third number.
void readDomainFlags(const QXDnsQuery& query, const std::optional<Listing>& listing, ListVerdict& verdict) {
  std::string domain;
  if (ipv4Number(query.name)) reverseLabels(domain, query.name);
  if (domain.empty()) domain = query.name;
  const uint8_t flags = listing ? octet(listing->address, 1) : 0;
  // The subscript creates the entry even without a listing, so the map also holds domains that
  // were asked for and are not unknown. Once true, an entry stays true.
  verdict.unknownDomains[domain] |= (flags & 2) != 0;
  if (flags & 1) verdict.pinkDomains.push_back(domain);
  if (listing) addCountry(verdict, octet(listing->address, 2));
}

}  // namespace

int32_t ListVerdict::total() const {
  int32_t sum = 0;
  for (const Hit& hit : hits) sum += hit.offset;
  return sum;
}

std::string ListVerdict::summary() const {
  // Hits that cancel out, such as 50 and -50, are "neutral", as is an evaluated verdict without
  // hits. If a zone stayed unanswered and nothing was hit, summaryOf reports "error" instead.
  const bool saysSomething = !hits.empty() || (evaluated && unanswered.empty());
  return saysSomething && total() == 0 ? "neutral" : summaryOf({this});
}

// Several queries can go to one zone, which is noted once.
void ListVerdict::addUnanswered(const std::string& zone) {
  if (std::ranges::find(unanswered, zone) == unanswered.end()) unanswered.push_back(zone);
}

// Hit texts are joined with ";" and take precedence: "error" appears only when there is no hit at
// all.
std::string summaryOf(std::initializer_list<const ListVerdict*> verdicts) {
  std::string summary;
  bool incomplete = false;
  for (const ListVerdict* verdict : verdicts) {
    for (const auto& hit : verdict->hits) (summary += summary.empty() ? "" : ";") += hit.text;
    incomplete |= !verdict->unanswered.empty();
  }
  if (!summary.empty()) return summary;
  return incomplete ? "error" : "none";
}

// Queries of other owners share the span and are passed over silently, as are skipped ones. An
// answered query must name a zone in servers_, because the found entry is dereferenced directly.
const QXRblServer* QXDnsBlockList::answering(const QXDnsQuery& query, ListVerdict& verdict) const {
  if (query.userData != this || query.state == QXDnsQuery::skipped) return nullptr;
  if (query.state == QXDnsQuery::answered)
    return &*std::ranges::find(servers_, query.zone, &QXRblServer::zone);
  verdict.addUnanswered(query.zone);
  return nullptr;
}

ListVerdict QXDnsBlockList::rblResult(std::span<const QXDnsQuery> queries, std::string_view sender) const {
  ListVerdict verdict;
  bool senderWasHit = false;
  for (const QXDnsQuery& query : queries) {
    const QXRblServer* server = answering(query, verdict);
    const auto listing = server ? listingOf(query.addresses, *server, responseOffset, verdict) : std::nullopt;
    const bool ofSender = query.name == sender;
    // For names other than the sender, only positive offsets count. The sender's own may also be
    // zero or negative.
    if (!listing || (!ofSender && listing->offset <= 0)) continue;
    if (options_.multiHit || verdict.hits.empty()) {
      verdict.hits.push_back(hitOf(query, *listing));
    } else if (ofSender && !senderWasHit && listing->offset > verdict.hits.front().offset) {
      verdict.hits.front() = hitOf(query, *listing);  // a forged field with a mild hit must not hide his own
    }
    // Set even when his listing was not stored, so without multiHit just his first listing can
    // replace the front hit.
    senderWasHit |= ofSender;
  }
  return verdict;
}

ListVerdict QXDnsBlockList::lblResult(std::span<const QXDnsQuery> queries, bool authenticated) const {
  ListVerdict verdict;
  for (const QXDnsQuery& query : queries) {
    const QXRblServer* server = answering(query, verdict);
    if (!server || query.addresses.empty()) continue;
    if (server->packed) {
      readSenderItems(query, authenticated, verdict);
      continue;
    }
    const auto listing = listingOf(query.addresses, *server, responseOffset, verdict);
    // A listing can't count against an authenticated sender, but one in his favour still does.
    if (!listing || (authenticated && listing->offset > 0)) continue;
    if (options_.multiHit || verdict.hits.empty()) verdict.hits.push_back(hitOf(query, *listing));
  }
  return verdict;
}

ListVerdict QXDnsBlockList::dnsblResult(std::span<const QXDnsQuery> queries) const {
  ListVerdict verdict;
  for (const QXDnsQuery& query : queries) {
    const QXRblServer* server = answering(query, verdict);
    if (!server) continue;
    if (server->packed) {
      readDomainItems(query, verdict);
      continue;
    }
    // There is no early exit for an empty answer, since readDomainFlags has to record the domain
    // all the same.
    if (!query.addresses.empty()) verdict.shapes.push_back({query.addresses, query.addresses.size() == 1});
    const bool hasFlags = server->zone.ends_with("bl7." + makersDomain_);
    const bool isProbe = hasFlags && query.name == "probe." + makersDomain_;
    // For the probe name the fixed answer replaces whatever the server sent, so the path for
    // unknown domains runs in a predictable way.
    const auto listing = listingOf(isProbe ? std::span(&kProbeAnswer, 1) : query.addresses, *server,
                                   dnsblResponseOffset, verdict);
    if (hasFlags) readDomainFlags(query, listing, verdict);
    if (listing && listing->offset != 0) verdict.hits.push_back(hitOf(query, *listing));
  }
  // The choice waits until the end because the highest offset may come from any query. On a tie
  // the earliest hit stays.
  if (!options_.multiHit && !verdict.hits.empty())
    verdict.hits = {std::ranges::max(verdict.hits, {}, &ListVerdict::Hit::offset)};
  verdict.listFlag = !verdict.pinkDomains.empty();
  return verdict;
}

// The sum starts anew for each query, and each query can add a hit; multiHit plays no part here.
ListVerdict QXDnsBlockList::msgblResult(std::span<const QXDnsQuery> queries) const {
  ListVerdict verdict;
  for (const QXDnsQuery& query : queries) {
    if (!answering(query, verdict)) continue;
    int32_t sum = 0;
    for (const auto& [kind, slot] : itemsOf(query)) {
      if (kind != 3) continue;
      verdict.evaluated = true;
      verdict.listFlag |= slot[3] != 0;
      addCountry(verdict, slot[4]);
      sum += offsetOfByte(slot[5]);
    }
    addPackedHit(verdict, query, sum);
  }
  return verdict;
}

}  // namespace Quellex
