// From a reply or the cache to the callers, and into the caches.
#include <algorithm>
#include <utility>

#include "engine/dns/cache/replies.h"
#include "engine/dns/resolver/machine.h"

namespace Quellex {
namespace {

// After a negative answer: true when there is another name to ask. At the end of the list, a name that
// exists is a better answer than one that doesn't.
bool moveOn(dns_query::Search& search, int status) {
  if (search.exhausted) return false;
  if (status == DNS_E_NODATA && search.existing != search.bare) search.existing = search.current;
  if (++search.current < search.names.size()) return true;
  search.exhausted = true;
  if (status == DNS_E_NODATA || !search.existing) return false;
  search.current = *search.existing;
  return true;
}

}  // namespace

// True when the query has ended, or gone on to its next name.
bool dns_machine::answerFromCache(dns_query& query) {
  dns_cached cached;
  if (ctx_.answer_cache) cached = dns_cache_get(*ctx_.answer_cache, query.question, now_.clock, true);
  std::vector<dns_record>& aliases = cached.reply.aliases;
  trace(&query, {.event = cached.complete ? DNS_TRACE_CACHE_HIT : DNS_TRACE_CACHE_MISS, .cached = &cached});
  if (!cached.complete && !aliases.empty())
    trace(&query, {.event = DNS_TRACE_CACHED_ALIASES, .cached = &cached});

  if (cached.complete && (cached.ttl >= 0 || query.flags & DNS_CACHE_ONLY)) {
    const size_t followed = aliases.size() + (query.iteration ? query.iteration->aliases.size() : 0);
    if (followed >= static_cast<size_t>(option(DNS_OPT_MAXALIAS))) {
      fail(query, DNS_E_TEMPFAIL);
    } else {
      settle(query, std::move(cached.reply), true);
    }
    return true;
  }
  if (!query.iteration) return false;
  aliases.erase(std::ranges::find_if(aliases, [](const dns_record& alias) { return alias.ttl < 0; }),
                aliases.end());
  return !aliases.empty() && !followAliases(query, aliases);
}

void dns_machine::settle(dns_query& query, dns_reply reply, bool fromCache) {
  if (reply.status() == DNS_OK || !query.search || !moveOn(*query.search, reply.status())) {
    return finish(query, std::move(reply), fromCache);
  }
  dropSends(query);
  query.question.name = query.search->names[query.search->current];
  query.lookInCache = !(query.flags & DNS_SKIP_CACHE);
  query.toTry.insert(query.toTry.begin(), query.tried.begin(), query.tried.end());
  query.tried.clear();
  for (dns_query::Server& server : query.toTry) server.failed = false;
  query.round = 0;
  schedule(query, {});
}

void dns_machine::finish(dns_query& query, dns_reply reply, bool fromCache) {
  if (const auto& iteration = query.iteration) {
    reply.question.name = iteration->asked;
    reply.aliases.insert(reply.aliases.begin(), iteration->aliases.begin(), iteration->aliases.end());
  }
  const auto ended = remove(query);
  for (const dns_query::Caller& caller : ended->callers) {
    dns_outcome outcome = outcomeFor(caller.parser, *ended, reply);
    outcome.from_cache = fromCache;
    ctx_.last_error = outcome.status;
    if (caller.callback) caller.callback(std::move(outcome));
  }
}

dns_outcome dns_machine::outcomeFor(int parser, const dns_query& query, const dns_reply& reply) const {
  const int32_t leastTtl = option(DNS_OPT_MIN_TTL), mostTtl = option(DNS_OPT_MAX_TTL);
  dns_outcome outcome{reply.status()};
  if (dns_base_type(parser) == reply.question.type) {
    if (outcome.status != DNS_OK) return outcome;
    outcome.answer = dns_answer_of(parser, reply);
    outcome.answer.min_ttl = std::clamp(outcome.answer.min_ttl, leastTtl, mostTtl);
    return outcome;
  }

  const auto packet = dns_reply_packet(assembled(query, reply), leastTtl, mostTtl);
  const int parsed =
      packet ? dns_answer_parse(parser, reply.question.name, *packet, outcome.answer) : DNS_E_NOMEM;
  if (parsed != DNS_OK && parsed != DNS_E_NODATA) outcome.status = parsed;
  return outcome;
}

// Whatever the source, a whole message has one form: only records bring name servers, and each name
// server or mail host brings its addresses.
dns_reply dns_machine::assembled(const dns_query& query, dns_reply reply) const {
  reply.flags &= ~DNS_FLAG_AA;
  const std::vector<dns_record> offered = std::exchange(reply.addresses, {});
  if (reply.status() != DNS_OK || query.flags & DNS_MINIMAL) {
    reply.servers.clear();
    return reply;
  }
  if (query.iteration &&
      (reply.servers.empty() || !dns_name_within(reply.servers[0].owner, query.iteration->zone))) {
    reply.servers = cachedRecords(ctx_.recursion_cache, query.iteration->zone, DNS_NS);
  }

  const auto addAddresses = [&](const dns_record& record) {
    if (record.type != DNS_NS && record.type != DNS_MX) return;
    const std::string_view host = dns_record_target(record);
    const auto ofHost = [host](const dns_record& address) { return dns_name_equal(address.owner, host); };
    if (std::ranges::any_of(reply.addresses, ofHost)) return;
    const auto& cache = record.type == DNS_NS ? ctx_.recursion_cache : ctx_.answer_cache;
    std::ranges::copy_if(std::ranges::any_of(offered, ofHost) ? offered : cachedRecords(cache, host, DNS_A),
                         std::back_inserter(reply.addresses), ofHost);
  };
  std::ranges::for_each(reply.records, addAddresses);
  std::ranges::for_each(reply.servers, addAddresses);
  return reply;
}

void dns_machine::cacheReply(const dns_query& query, const dns_reply& reply, bool denies) {
  if (query.probe) return;
  if (ctx_.answer_cache) dns_cache_store_reply(*ctx_.answer_cache, reply, denies, query.zoneSize, now_.clock);
  if (!ctx_.recursion_cache || reply.servers.empty()) return;
  if (!query.iteration || dns_name_within(reply.servers[0].owner, query.iteration->zone)) {
    dns_cache_store_glue(*ctx_.recursion_cache, reply, now_.clock);
  }
}

std::vector<dns_record> dns_machine::cachedRecords(const std::shared_ptr<dns_cache>& cache,
                                                   std::string_view name, int type) const {
  auto entry = cache ? dns_cache_lookup(*cache, name, type, now_.clock) : std::nullopt;
  return entry ? std::move(entry->records) : std::vector<dns_record>();
}

}  // namespace Quellex
