/*
 * Puts the look-up service together and runs its life: a closed context is set up with options,
 * caches, servers and zones, orvel_open then opens the resolver and starts the server thread on
 * it, and orvel_close undoes that in reverse. Whether ctx.server is set is the state that the
 * setters share: while it is, they refuse, since the thread works on the same resolver, table and
 * zones. Options that concern the answer cache are also recorded, so that one attached later gets
 * them.
 */
#include "engine/dns/service/orvel.h"

#include <system_error>

#include "engine/base/address_text.h"
#include "engine/kit/kit_log.h"

namespace Quellex {
namespace {

constexpr int kHighestPort = 65534;
constexpr int kKept = -1;

// One row of bounds for a setting. With kKept the resolver isn't told and the value is dealt with
// in this file. Otherwise it is multiplied by the factor, so timeout 2 arrives as 2000 in
// DNS_OPT_TIMEOUT, just as timeout_msec 2000 does.
struct Option {
  const char* name;
  uint32_t least, most;
  int resolverOption = kKept;
  int factor = 1;
};

// Indexed by orvel_option, so the rows must stand in the order of the enum. A row left out at the
// end would have a null name and count as an unknown option.
constexpr Option kOptions[ORVEL_OPTION_COUNT] = {
    {"negative_ttl", 0, INT32_MAX},
    {"min_cache_delay", 0, 65535},
    {"dns_port", 1, 65535, DNS_OPT_PORT},
    {"close_fast", 0, 1},
    {"max_loop", 1, 65536, DNS_OPT_MAXLOOP},
    {"max_alias", 1, 65536, DNS_OPT_MAXALIAS},
    {"max_packet", 512, 4096, DNS_OPT_UDPBUF},
    {"timeout", 1, 300, DNS_OPT_TIMEOUT, 1000},
    {"ntries", 1, 50, DNS_OPT_ROUNDS},
    {"ndots", 0, 1000, DNS_OPT_NDOTS},
    {"dnsrec_cachesize", 0, UINT32_MAX},
    {"bsc_size", 0, 262'144, DNS_OPT_BSC_SIZE},
    {"bsc_upd_time", 0, 86'400, DNS_OPT_BSC_UPDTIME},
    {"serv_round_robin", 0, 1, DNS_OPT_FLAGS, DNS_ROTATE},
    {"minimum_ttl", 0, INT32_MAX},
    {"cache_return_expired", 0, 1},
    {"timeout_msec", 1, 300'000, DNS_OPT_TIMEOUT},
    {"nsock", 1, 65536, DNS_OPT_NSOCK},
};

bool refusedWhileOpen(const orvel_context& ctx, const char* message) {
  if (ctx.server) ZENDO_LOG_WARNING("%s", message);
  return ctx.server != nullptr;
}

int setCacheFlag(dns_cache& cache, uint32_t flag, bool on) {
  // The flags are read back first because the option is written as a whole.
  const uint32_t others = dns_cache_get_option(cache, DNS_CACHE_FLAGS) & ~flag;
  return dns_cache_set_option(cache, DNS_CACHE_FLAGS, static_cast<int32_t>(on ? others | flag : others));
}

// Is also called with options that don't concern a cache, and passes over them with DNS_OK.
int applyToCache(dns_cache& cache, int option, uint32_t value) {
  if (option == ORVEL_CACHE_RETURN_EXPIRED) return setCacheFlag(cache, DNS_CACHE_RETURN_EXPIRED, value);
  if (option == ORVEL_MINIMUM_TTL)
    return dns_cache_set_option(cache, DNS_CACHE_MIN_TTL, static_cast<int32_t>(value));
  if (option != ORVEL_NEGATIVE_TTL) return DNS_OK;
  if (value != 0) setCacheFlag(cache, DNS_CACHE_KEEP_NEGATIVE, true);
  return dns_cache_set_option(cache, DNS_CACHE_DEFAULT_TTL, static_cast<int32_t>(value));
}

int makeCache(orvel_context& ctx, dns_cache_role role, uint64_t size) {
  try {
    return orvel_set_ext_cache(ctx, role, std::make_shared<dns_cache>(dns_store_shape{size}));
  } catch (const std::bad_alloc&) {
    ZENDO_LOG_ERROR(ORVEL_DNS_ERROR, "Unable to initialize cache");
    return ORVEL_DNS_ERROR;
  }
}

platform::Endpoint serverAt(const orvel_context& ctx, uint32_t address, int port) {
  return {address, static_cast<uint16_t>(port != 0 ? port : ctx.resolver.options[DNS_OPT_PORT])};
}

// The resolver's last result.
int lookUpServers(dns_ctx& resolver, std::string_view name, bool byHost, platform::Timeout timeout,
                  std::vector<uint32_t>& addresses) {
  // One deadline covers all the questions, so each gets just the time that the ones before it
  // left.
  const platform::Deadline deadline(timeout);
  const auto ask = [&](std::string_view host, int type) {
    return dns_resolve_wait(resolver, dns_text_request(host, type), deadline.remaining());
  };
  dns_outcome hosts{DNS_OK};
  if (byHost) {
    // A host is treated as the one name server of a zone, which lets the loop below serve both
    // cases.
    hosts.answer.items = {{std::string(name)}};
  } else {
    hosts = ask(name, DNS_NS);
  }
  for (const dns_item& host : hosts.answer.items) {
    const dns_outcome found = ask(host.data, DNS_A);
    // The last host's status wins, even over earlier successes. orvel_set_dns_server therefore
    // goes by the addresses and uses the result just when there are none.
    hosts.status = found.status;
    for (const dns_item& address : found.answer.items) addresses.push_back(dns_read_u32(address.data));
  }
  return hosts.status;
}

}  // namespace

int orvel_init_ext(std::unique_ptr<orvel_context>& ctx, int64_t tableSize, uint64_t cacheSize,
                   int zonesPerType, bool openNow) {
  // Clearing first closes a context held so far, and leaves null behind when a step below fails.
  ctx.reset();
  // Checked while still signed: -1 would become a huge size_t in the constructor.
  if (tableSize < 1 || zonesPerType < 1) return ORVEL_BAD_PARAMETER;
  auto made = std::make_unique<orvel_context>(tableSize, zonesPerType);
  dns_ctx_init(made->resolver);
  int result = ORVEL_OK;
  for (const dns_cache_role role : {DNS_ANSWER_CACHE, DNS_RECURSION_CACHE}) {
    if (cacheSize > 0 && result == ORVEL_OK) result = makeCache(*made, role, cacheSize);
  }
  if (result == ORVEL_OK && openNow) result = orvel_open(*made);
  if (result == ORVEL_OK) ctx = std::move(made);
  return result;
}

int orvel_open(orvel_context& ctx) {
  if (refusedWhileOpen(ctx, "Attempt to open already opened context")) return ORVEL_OK;
  // Watching the table's bell lets the table wake the resolver while it waits. When either step
  // fails, the resolver is closed again.
  if (dns_ctx_open(ctx.resolver) != DNS_OK || !dns_ctx_watch(ctx.resolver, ctx.table.bell().descriptor())) {
    ZENDO_LOG_ERROR(ORVEL_DNS_ERROR, "Unable to open DNS transport");
    dns_ctx_close(ctx.resolver);
    return ORVEL_DNS_ERROR;
  }
  try {
    ctx.server = std::make_unique<orvel_server>(ctx.resolver, ctx.table, ctx.zones);
    return ORVEL_OK;
  } catch (const std::system_error&) {
    ZENDO_LOG_ERROR(ORVEL_THREAD_ERROR, "Unable to create server thread");
    dns_ctx_close(ctx.resolver);
    return ORVEL_THREAD_ERROR;
  }
}

int orvel_close(orvel_context& ctx) {
  if (!ctx.server) {
    ZENDO_LOG_INFO("Server is already stopped");
    return ORVEL_OK;
  }
  // An option that was not set is an empty optional, which differs from 1, so the default is to
  // wait for the running queries.
  const bool sound = ctx.server->stop(ctx.options[ORVEL_CLOSE_FAST] != 1u);
  // The server works on the resolver, so it goes first. The context ends up closed even after an
  // error.
  ctx.server.reset();
  dns_ctx_close(ctx.resolver);
  if (!sound) ZENDO_LOG_ERROR(ORVEL_SERVER_ERROR, "Server thread error");
  return sound ? ORVEL_OK : ORVEL_SERVER_ERROR;
}

int orvel_set_opt(orvel_context& ctx, int option, uint32_t value) {
  // This check comes first, as the option is an index into kOptions below.
  if (!orvel_opt_name(option)) return ORVEL_BAD_PARAMETER;
  if (refusedWhileOpen(ctx, "Attempt to set option for already opened context")) return ORVEL_SERVER_ERROR;
  const Option& row = kOptions[option];
  if (value < row.least || value > row.most) return ORVEL_BAD_PARAMETER;
  // A new cache of that many bytes takes the recursion role; the size isn't recorded in
  // ctx.options.
  if (option == ORVEL_DNSREC_CACHESIZE && value != 0) return makeCache(ctx, DNS_RECURSION_CACHE, value);

  int result = DNS_OK;
  if (row.resolverOption != kKept) {
    result = dns_ctx_set_option(ctx.resolver, row.resolverOption, int64_t{value} * row.factor);
  } else if (ctx.resolver.answer_cache) {
    result = applyToCache(*ctx.resolver.answer_cache, option, value);
  }
  if (result != DNS_OK) return ORVEL_DNS_ERROR;
  // Recorded after success alone, so a refused value isn't replayed by orvel_set_ext_cache.
  ctx.options[option] = value;
  return ORVEL_OK;
}

const char* orvel_opt_name(int option) {
  return option >= 0 && option < ORVEL_OPTION_COUNT ? kOptions[option].name : nullptr;
}

int orvel_set_ext_cache(orvel_context& ctx, dns_cache_role role, const std::shared_ptr<dns_cache>& cache) {
  if (refusedWhileOpen(ctx, "Unable to use external cache")) return ORVEL_SERVER_ERROR;
  dns_ctx_set_cache(ctx.resolver, role, cache);
  // Replays the recorded options, so that setting negative_ttl to 77 before there is a cache still
  // gives the cache 77. A recursion cache or a null one gets nothing.
  for (int option = 0; cache && role == DNS_ANSWER_CACHE && option < ORVEL_OPTION_COUNT; ++option) {
    if (const auto value = ctx.options[option]) applyToCache(*cache, option, *value);
  }
  return ORVEL_OK;
}

int orvel_set_dns_server(orvel_context& ctx, std::string_view server, int port, bool byHost,
                         platform::Timeout timeout) {
  if (port < 0 || port > kHighestPort) return ORVEL_BAD_PARAMETER;
  if (refusedWhileOpen(ctx, "Cannot set DNS server because ORVEL is already opened"))
    return ORVEL_SERVER_ERROR;

  std::vector<uint32_t> addresses;
  if (const auto address = ipv4Number(server)) {
    addresses = {*address};
  } else {
    // The service is closed, so the resolver is opened just for these questions, with the servers
    // it has so far.
    int result = dns_ctx_open(ctx.resolver);
    if (result == DNS_OK) result = lookUpServers(ctx.resolver, server, byHost, timeout, addresses);
    dns_ctx_close(ctx.resolver);
    if (addresses.empty()) {
      ZENDO_LOG_ERROR(orvel_dns_error(result), "No DNS servers addresses resolved for specified zone");
      return orvel_dns_error(result);
    }
  }
  ctx.resolver.servers.clear();
  // Without a file name dns_ctx_refresh_servers doesn't put the system's servers in place of the
  // chosen ones.
  ctx.resolver.resolver_file.clear();
  for (const uint32_t address : addresses) dns_server_add_addr(ctx.resolver, serverAt(ctx, address, port));
  return ORVEL_OK;
}

int orvel_add_dns_server(orvel_context& ctx, std::optional<std::string_view> address, int port) {
  const auto number = address ? ipv4Number(*address) : std::nullopt;
  if (port < 0 || port > kHighestPort || (address && !number)) return ORVEL_BAD_PARAMETER;
  if (refusedWhileOpen(ctx, "Cannot add DNS server because ORVEL is already opened"))
    return ORVEL_SERVER_ERROR;
  ctx.resolver.resolver_file.clear();
  if (!address) ctx.resolver.servers.clear();
  // The first test guards *number, which is empty without an address.
  if (!address || dns_server_add_addr(ctx.resolver, serverAt(ctx, *number, port)) > 0) return ORVEL_OK;
  ZENDO_LOG_ERROR(ORVEL_DNS_ERROR, "Unable to add addr: %s", std::string(*address).c_str());
  return ORVEL_DNS_ERROR;
}

int orvel_set_pref_zone(orvel_context& ctx, std::string_view zone) {
  if (ctx.server) return ORVEL_SERVER_ERROR;
  return dns_pref_zone_set(ctx.resolver, zone) == DNS_OK ? ORVEL_OK : ORVEL_DNS_ERROR;
}

int orvel_add_pref_server(orvel_context& ctx, uint32_t address) {
  if (ctx.server) return ORVEL_SERVER_ERROR;
  dns_pref_server_add_addr(ctx.resolver, {address});
  return ORVEL_OK;
}

int orvel_zonesmap_reset(orvel_context& ctx) {
  if (ctx.server) return ORVEL_SERVER_ERROR;
  ctx.zones = orvel_zonesmap(ctx.zones.zones_per_type);
  return ORVEL_OK;
}

int orvel_zonesmap_add(orvel_context& ctx, int queryType, std::string_view zone) {
  return ctx.server ? ORVEL_SERVER_ERROR : orvel_zonesmap_add_zone(ctx.zones, queryType, zone);
}

int orvel_zonesmap_init_cfg(orvel_context& ctx, const std::string& path) {
  if (refusedWhileOpen(ctx, "Cannot initialize zonesmap because ORVEL is already opened"))
    return ORVEL_SERVER_ERROR;
  // An overload that takes the map itself, so this isn't recursion.
  return orvel_zonesmap_init_cfg(ctx.zones, path);
}

}  // namespace Quellex
