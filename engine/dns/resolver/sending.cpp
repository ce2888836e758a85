// When a datagram leaves, and for which server.
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/dns/resolver/machine.h"
#include "engine/dns/wire/builder.h"

namespace Quellex {
namespace {

constexpr int kSendAttempts = 10;
// EDNS is offered only when the configured size is above this, as plain DNS over UDP carries 512
// bytes anyway.
constexpr int32_t kPlainDatagram = 512;

// Recursion is asked for unless the query forbids it or iterates. If the EDNS record can't be
// built, the packet leaves without it instead of failing.
std::string queryPacket(const dns_query& query, uint16_t id, std::optional<int> ednsSize) {
  uint16_t flags = query.flags & (DNS_NO_RECURSION | DNS_ITERATE) ? 0 : DNS_FLAG_RD;
  if (query.flags & DNS_AUTHORITATIVE) flags |= DNS_FLAG_AA;
  dns_msg_builder message(query.question, id, flags);
  if (dns_record options; ednsSize && dns_edns_finish({.payload_size = *ednsSize}, options) == DNS_OK) {
    message.add_rr(DNS_ADDITIONAL, options);
  }
  return std::move(message).close();
}

}  // namespace

// A server as the statistics and its own preferences rate it.
struct dns_machine::Candidate {
  platform::Endpoint address;
  // Stays at the maximum for a server that timed out or is held down.
  uint32_t cost = UINT32_MAX;
  int32_t margin = 0;
  std::optional<int32_t> expiredAt = {};  // of its preferences, when they have
  bool fallback = false;

  bool beats(const Candidate& best) const {
    // Expired preferences win over cost and margin. Between two such servers the later expiry
    // wins: 200 beats 100.
    if (expiredAt) return best.expiredAt && *expiredAt > *best.expiredAt;
    if (best.expiredAt) return true;
    if (margin < 0) return best.margin < margin;
    // Equal costs, as of two servers that timed out, go to the larger margin.
    return cost != best.cost ? cost < best.cost : margin > best.margin;
  }
};

// The caller's counter shifts the start by one with each call: at 4, with three servers, the order
// is 1, 2, 0. Without a counter the list keeps its order. An empty list never reaches the modulo.
void dns_machine::useServers(dns_query& query, const std::vector<platform::Endpoint>& servers,
                             size_t* rotation) {
  const size_t first = rotation ? (*rotation)++ : 0;
  for (size_t i = 0; i < servers.size(); ++i) query.addServer(servers[(first + i) % servers.size()]);
}

// A query without callers skips the loop: it sends nothing more and only waits for the sends it
// still has, as those made by dropSends do.
void dns_machine::advance(dns_query& query) {
  const bool wanted = !query.callers.empty();
  auto& iteration = query.iteration;
  while (wanted) {
    // The step is taken before the attempt, so a query with one step left fails here without
    // sending.
    if (iteration && --iteration->steps <= 0) return fail(query, DNS_E_TEMPFAIL);
    if (sendInRounds(query) || !query.sends.empty() || !iteration || !findOtherServers(query)) break;
  }
  if (!query.sends.empty()) return scheduleBySends(query);
  // Nothing of its own is under way while the child runs, so there is no deadline to set.
  if (iteration && iteration->child != 0) return schedule(query, dns_time::infinite());
  fail(query, DNS_E_TEMPFAIL);
}

// False when all rounds are spent.
bool dns_machine::sendInRounds(dns_query& query) {
  while (query.round < option(DNS_OPT_ROUNDS)) {
    if (option(DNS_OPT_BSC_SIZE) > 0 ? sendByStatistics(query) : sendInOrder(query)) return true;
    // Nothing was tried in this round, so whatever is left has failed and another round would find
    // the same.
    if (query.tried.empty()) break;
    // Servers whose send failed locally come back here too. The higher round also doubles the time
    // that sendTo allows.
    query.toTry.insert(query.toTry.begin(), query.tried.begin(), query.tried.end());
    query.tried.clear();
    ++query.round;
  }
  return false;
}

bool dns_machine::sendInOrder(dns_query& query) {
  while (true) {
    // False sorts before true, so servers that timed out come after those that did not, and list
    // order decides among equals. If even the least has failed, all have. sendTo takes the server
    // off the list, which ends the loop.
    const auto next = std::ranges::min_element(query.toTry, {}, [](const dns_query::Server& server) {
      return std::pair(server.failed, server.timedOut);
    });
    if (next == query.toTry.end() || next->failed) return false;
    if (sendTo(query, next->address)) return true;
  }
}

// Each pass sends at once to the servers that are due to be measured and picks the best of the
// others, which is then usually asked as well, so the query need not rely on a measurement alone.
bool dns_machine::sendByStatistics(dns_query& query) {
  const bool firstOfRound = query.tried.empty();
  bool measuring = false;
  while (true) {
    std::optional<Candidate> best, fallback;
    for (size_t i = 0; i < query.toTry.size();) {
      dns_query::Server& server = query.toTry[i];
      if (server.failed) {
        ++i;
      } else if (const auto candidate = rate(server)) {
        if (!best || candidate->beats(*best)) best = candidate;
        if (candidate->fallback && (!fallback || candidate->cost < fallback->cost)) fallback = candidate;
        ++i;
      } else {
        // sendTo removes the entry, so i already stands at the next one and `server` must not be
        // used afterwards.
        measuring |= sendTo(query, server.address);
      }
    }
    // If a measuring datagram is out, a best server that would be asked too early is spared.
    // Without one it is asked all the same.
    if (!best || (measuring && best->margin < 0)) return measuring;
    // The server that failed is now in tried, so the next pass has one fewer to rate.
    if (!sendTo(query, best->address)) continue;
    if (firstOfRound && !measuring && fallback && !best->fallback) sendTo(query, fallback->address);
    return true;
  }
}

// Nothing for a server that is due to be measured.
std::optional<dns_machine::Candidate> dns_machine::rate(dns_query::Server& server) {
  // lookup returns null at capacity 0, so this path needs a cache with room.
  const dns_srv_stats& stats = *ctx_.stats.lookup(server.address);
  // These flags are only switched on here, so statistics never clear what the query itself has
  // noticed.
  server.timedOut |= stats.held_down;
  server.noEdns |= stats.no_edns;
  Candidate candidate{server.address};
  double weight = 1;

  if (const auto found = ctx_.preferences.find(dns_server_key(server.address));
      found != ctx_.preferences.end()) {
    dns_pref_record& preference = found->second;
    // A new record, or one whose probe failed, holds 0 and so counts as expired.
    if (preference.valid_until <= now_.clock) {
      probe(server.address, preference);
      return Candidate{.address = server.address, .margin = INT32_MIN, .expiredAt = preference.valid_until};
    }
    candidate.margin = dns_pref_margin(preference, now_.time);
    candidate.fallback = preference.is_fallback();
    if (preference.weight > 0) weight = preference.weight;
  }
  // A server is measured only if that keeps its interval. Without preferences the margin is 0,
  // which passes.
  if (candidate.margin >= 0 && dns_stats_rest_until(stats, option(DNS_OPT_BSC_UPDTIME)) <= now_.time)
    return std::nullopt;
  if (!server.timedOut) {
    // With 200 ms expected and a weight of 1.5 the cost is 300. The cap precedes the cast because
    // a double too large for uint32_t has no defined conversion.
    candidate.cost = static_cast<uint32_t>(
        std::min<double>(std::round(dns_stats_expected_ms(stats) * weight), UINT32_MAX));
  }
  return candidate;
}

void dns_machine::probe(platform::Endpoint server, dns_pref_record& preference) {
  const auto name = ctx_.pref_zone ? dns_ipv4_reverse_name(server.address, *ctx_.pref_zone) : std::nullopt;
  if (preference.probing || !name) return;
  preference.probing = true;
  dns_pref_note_send(preference, now_.time);

  dns_request request{{*name, DNS_TXT}, DNS_TXT, DNS_SKIP_CACHE, {}, {server}};
  dns_query& query = makeQuery(request);
  query.probe = true;
  // The record is captured by reference, so it must stay in place until the outcome arrives.
  addCaller(query, request, [this, &preference](const dns_outcome& outcome) {
    preference.probing = false;
    // Cleared first, so that a failed or useless answer leaves the record expired and a later
    // rate() probes again.
    preference.valid_until = 0;
    for (const dns_item& text : outcome.answer.items) {
      dns_pref_parse_txt(text.data, outcome.answer.min_ttl, preference, now_.clock);
      if (preference.valid_until != 0) break;
    }
  });
}

// The server counts as tried in this round, also when nothing left.
bool dns_machine::sendTo(dns_query& query, platform::Endpoint server) {
  if (const auto next = std::ranges::find(query.toTry, server, &dns_query::Server::address);
      next != query.toTry.end()) {
    query.tried.push_back(*next);
    query.toTry.erase(next);
  }
  const bool edns = option(DNS_OPT_UDPBUF) > kPlainDatagram && !query.server(server)->noEdns;
  const auto id = static_cast<uint16_t>(random_.next());
  const std::string packet =
      queryPacket(query, id, edns ? std::optional(option(DNS_OPT_UDPBUF)) : std::nullopt);

  platform::Socket* socket = sockets_.pick();
  bool sent = false;
  for (int attempt = 0; socket && !sent && attempt < kSendAttempts; ++attempt)
    sent = socket->sendTo(packet, server) >= 0;
  trace(&query, {sent ? DNS_TRACE_SENT : DNS_TRACE_SEND_FAILED, packet, server});
  if (!sent) {
    // pick() has counted a reply that will not come, so the count is given back.
    if (socket) sockets_.release(socket->descriptor());
    return false;
  }

  const int32_t timeout = option(DNS_OPT_TIMEOUT);
  int32_t expected = timeout;
  if (dns_srv_stats* stats = ctx_.stats.lookup(server)) {
    dns_stats_sent(*stats);
    // A server without samples yields 65535 + 3 * 16383 = 114684 ms, so a smaller configured
    // timeout wins.
    expected = std::min(timeout, dns_stats_rto(*stats));
  }
  if (const auto found = ctx_.preferences.find(dns_server_key(server)); found != ctx_.preferences.end()) {
    dns_pref_note_send(found->second, now_.time);
  }
  // The wait doubles with each round: 2000 ms become 16000 in round 3. The cap keeps the shift
  // within 64 bits.
  const auto after = [&](int64_t milliseconds) {
    return now_.time +
           dns_time_mul(int64_t{1} << std::min(query.round, 31), dns_time::fromMilliseconds(milliseconds));
  };
  query.sends.push_back({server, socket->descriptor(), id, edns, now_.time, after(expected), after(timeout)});
  byTransaction_.emplace(transaction(socket->descriptor(), id), &query);
  return true;
}

void dns_machine::dropExpiredSends(dns_query& query) {
  for (size_t i = 0; i < query.sends.size();) {
    dns_query::Send& send = query.sends[i];
    if (send.expires > now_.time) {
      // A send that is overdue but not expired has only its expiry left to wait for.
      if (send.overdue <= now_.time) send.overdue = send.expires;
      ++i;
      continue;
    }
    if (dns_srv_stats* stats = ctx_.stats.lookup(send.server))
      dns_stats_timeout(*stats, option(DNS_OPT_BSC_UPDTIME), now_.time);
    // The query that dropSends makes is given no servers, so there may be none to mark.
    if (dns_query::Server* server = query.server(send.server)) server->timedOut = true;
    // The next send moves to index i, so i stays. `send` is no longer valid.
    dropSend(query, i);
  }
}

// Queries can share a socket and an id, so the entry must also point to this query. Callers use
// the result unchecked, so the send must still be registered.
dns_machine::Transactions::iterator dns_machine::transactionOf(const dns_query& query,
                                                               const dns_query::Send& send) {
  const auto [first, last] = byTransaction_.equal_range(transaction(send.socket, send.id));
  return std::find_if(first, last, [&query](const auto& entry) { return entry.second == &query; });
}

void dns_machine::dropSend(dns_query& query, size_t index) {
  const dns_query::Send& send = query.sends[index];
  // The entry and the socket go first, because `send` refers into the vector that is shortened
  // last.
  byTransaction_.erase(transactionOf(query, send));
  sockets_.release(send.socket);
  query.sends.erase(query.sends.begin() + index);
}

// The statistics still learn what becomes of them, through a query without callers.
void dns_machine::dropSends(dns_query& query) {
  if (query.sends.empty()) return;
  if (option(DNS_OPT_BSC_SIZE) == 0 || closing_) {
    while (!query.sends.empty()) dropSend(query, 0);
    return;
  }
  dns_query& late = enqueue(std::make_unique<dns_query>());
  late.question = query.question;
  late.isNew = false;
  late.sends = std::exchange(query.sends, {});
  // Entries are found under the old query and then pointed at the new one. The sockets keep their
  // counts, as the replies are still awaited.
  for (const dns_query::Send& send : late.sends) transactionOf(query, send)->second = &late;
  scheduleBySends(late);
}

}  // namespace Quellex
