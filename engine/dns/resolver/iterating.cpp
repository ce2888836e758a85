// Finding the answer without a server that recurses: from the roots down, delegation by delegation.
#include <algorithm>

#include "engine/dns/resolver/machine.h"

namespace Quellex {
namespace {

// Only a step down from the server's own zone, and towards the name, is believed.
bool refersOnward(const dns_reply& reply, std::string_view zone) {
  if (reply.servers.empty() || reply.leaves_zone) return false;
  const dns_name& next = reply.servers[0].owner;
  return dns_name_subdomain(next, zone) > 0 && dns_name_within(reply.final_name(), next);
}

}  // namespace

// For a reply without records.
void dns_machine::iterate(dns_query& query, dns_reply reply, const Datagram& datagram) {
  const dns_name zone = query.iteration->zone;
  if (!reply.leaves_zone) {
    const bool ownSoa = reply.denial() && dns_name_within(reply.soa->owner, zone);
    const bool missing = reply.rcode() == DNS_NXDOMAIN;
    if (reply.soa && !ownSoa && !missing) return passOver(query, datagram.as(DNS_TRACE_FOREIGN_SOA), true);
    if (!ownSoa) reply.soa.reset();
    if (missing || ownSoa || (reply.aliases.empty() && reply.servers.empty()))
      return accept(query, std::move(reply), datagram);
  }
  const bool referral = refersOnward(reply, zone);
  if (!referral && reply.aliases.empty()) return passOver(query, datagram.as(DNS_TRACE_LAME), true);

  trace(&query, datagram.as(reply.aliases.empty() ? DNS_TRACE_REFERRAL : DNS_TRACE_ALIAS));
  cacheReply(query, reply, false);
  if (!reply.aliases.empty()) {
    if (!followAliases(query, reply.aliases)) return;
    if (!(query.flags & DNS_SKIP_CACHE) && answerFromCache(query)) return;
  }
  if (referral && dns_name_equal(query.question.name, reply.final_name())) {
    useReferral(query, reply);
  } else {
    useCachedDelegation(query);
  }
  advance(query);
}

// False when they are too many, which ends the query.
bool dns_machine::followAliases(dns_query& query, std::span<const dns_record> aliases) {
  dns_query::Iteration& iteration = *query.iteration;
  if (iteration.aliases.size() + aliases.size() > static_cast<size_t>(option(DNS_OPT_MAXALIAS))) {
    fail(query, DNS_E_TEMPFAIL);
    return false;
  }
  dropServers(query);
  iteration.aliases.insert(iteration.aliases.end(), aliases.begin(), aliases.end());
  query.question.name = iteration.zone = dns_record_target(aliases.back());
  query.zoneSize = 0;
  return true;
}

void dns_machine::dropServers(dns_query& query) {
  dropSends(query);
  query.toTry.clear();
  query.tried.clear();
  query.round = 0;
  query.iteration->unresolved.clear();
  query.iteration->partlyCached = false;
}

void dns_machine::addServer(dns_query& query, std::string_view address) {
  query.addServer({dns_read_u32(address), static_cast<uint16_t>(option(DNS_OPT_PORT))});
}

void dns_machine::useReferral(dns_query& query, const dns_reply& reply) {
  dropServers(query);
  query.iteration->zone = reply.servers[0].owner;
  for (const dns_record& server : reply.servers) {
    const std::string_view host = dns_record_target(server);
    bool glued = false;
    for (const dns_record& address : reply.addresses) {
      if (!dns_name_equal(address.owner, host)) continue;
      addServer(query, address.data);
      glued = true;
    }
    if (!glued) query.iteration->unresolved.emplace_back(host);
  }
}

// The servers of the nearest zone, from the query's own upwards, whose addresses are known; else the roots.
void dns_machine::useCachedDelegation(dns_query& query) {
  dropServers(query);
  dns_query::Iteration& iteration = *query.iteration;
  for (dns_name& zone = iteration.zone; zone != kDnsRoot; zone = dns_name(dns_name_next(zone))) {
    const std::vector<dns_record> servers = cachedRecords(ctx_.recursion_cache, zone, DNS_NS);
    if (!servers.empty()) trace(&query, {DNS_TRACE_CACHED_DELEGATION});
    const auto unknown = std::ranges::count_if(servers, [&](const dns_record& server) {
      return !addCachedServer(query, dns_record_target(server));
    });
    if (query.toTry.empty()) continue;
    iteration.partlyCached = unknown > 0;
    return;
  }
  useServers(query, ctx_.roots, &nextRoot_);
}

bool dns_machine::addCachedServer(dns_query& query, std::string_view name) {
  std::vector<dns_record> addresses = cachedRecords(ctx_.recursion_cache, name, DNS_A);
  if (addresses.empty() && ctx_.answer_cache) {
    addresses = dns_cache_get(*ctx_.answer_cache, {dns_name(name), DNS_A}, now_.clock).reply.records;
  }
  for (const dns_record& address : addresses) {
    addServer(query, address.data);
    trace(&query, {DNS_TRACE_CACHED_SERVER});
  }
  return !addresses.empty();
}

// All servers have had their rounds. True when there are others now; else it may have asked for some.
bool dns_machine::findOtherServers(dns_query& query) {
  dns_query::Iteration& iteration = *query.iteration;
  if (iteration.partlyCached) {
    iteration.zone = dns_name(dns_name_next(iteration.zone));  // the parent knows them all
    useCachedDelegation(query);
    return true;
  }
  std::vector<dns_name> unresolved = std::move(iteration.unresolved);
  dropServers(query);
  std::erase_if(unresolved, [&](const dns_name& name) { return addCachedServer(query, name); });
  if (query.toTry.empty() && !unresolved.empty() && iteration.children > 0) {
    askForServer(query, std::move(unresolved.front()));
    unresolved.erase(unresolved.begin());
  }
  iteration.unresolved = std::move(unresolved);
  return !query.toTry.empty();
}

void dns_machine::askForServer(dns_query& query, dns_name name) {
  dns_request request{{std::move(name), DNS_A}, DNS_A, DNS_ITERATE};
  dns_query& child = makeQuery(request);
  child.iteration->steps = query.iteration->steps;
  child.iteration->children = query.iteration->children - 1;
  query.iteration->child = lastHandle_ + 1;
  addCaller(child, request, [this, handle = query.iteration->child](const dns_outcome& outcome) {
    // The parent may have been cancelled meanwhile.
    const auto waits = [handle](const auto& entry) {
      return entry.second->iteration && entry.second->iteration->child == handle;
    };
    const auto found = std::find_if(queue_.lower_bound(dns_time::infinite()), queue_.end(), waits);
    if (found == queue_.end()) return;
    dns_query& parent = *found->second;
    parent.iteration->child = 0;
    for (const dns_item& address : outcome.answer.items) addServer(parent, address.data);
    schedule(parent, {});
  });
}

}  // namespace Quellex
