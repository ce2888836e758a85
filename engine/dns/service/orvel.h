#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/dns/service/server.h"

// The look-up service: any thread subscribes questions and waits for their answers (queries.h), while
// one thread of its own drives a resolver. What this header offers is for one thread at a time, and but
// for orvel_close changes only a service that is closed. Results are an orvel_result.
//
// For who embeds the service; our programs don't call them: orvel_is_open, orvel_nactive, and what adds or
// lists single servers, preferences and zones.
namespace Quellex {

enum orvel_option : int {
  ORVEL_NEGATIVE_TTL,  // above 0 negative answers are kept; for so many seconds when they have no SOA
  ORVEL_MIN_CACHE_DELAY,
  ORVEL_DNS_PORT,
  ORVEL_CLOSE_FAST,  // closing doesn't wait for the running queries
  ORVEL_MAX_LOOP,
  ORVEL_MAX_ALIAS,
  ORVEL_MAX_PACKET,
  ORVEL_TIMEOUT,
  ORVEL_NTRIES,
  ORVEL_NDOTS,
  ORVEL_DNSREC_CACHESIZE,
  ORVEL_BSC_SIZE,
  ORVEL_BSC_UPD_TIME,
  ORVEL_SERV_ROUND_ROBIN,
  ORVEL_MINIMUM_TTL,
  ORVEL_CACHE_RETURN_EXPIRED,
  ORVEL_TIMEOUT_MSEC,
  ORVEL_NSOCK,
  ORVEL_OPTION_COUNT,
};

// Destroying it closes it.
struct orvel_context {
  orvel_context(size_t tableSize, size_t zonesPerType) : zones(zonesPerType), table(tableSize) {}

  dns_ctx resolver;
  orvel_zonesmap zones;
  orvel_query_table table;
  std::array<std::optional<uint32_t>, ORVEL_OPTION_COUNT> options;  // those that were set
  std::unique_ptr<orvel_server> server;                             // while it is open
};

// With the system's name servers, and caches of so many bytes unless that is 0.
int orvel_init_ext(std::unique_ptr<orvel_context>& ctx, int64_t tableSize, uint64_t cacheSize,
                   int zonesPerType, bool openNow);
inline int orvel_init(std::unique_ptr<orvel_context>& ctx, int64_t tableSize, uint64_t cacheSize = 0,
                      bool openNow = false) {
  return orvel_init_ext(ctx, tableSize, cacheSize, 8, openNow);
}

int orvel_open(orvel_context& ctx);
// Nodes without an answer fail, and whoever waits is woken. Subscriptions stay to be given back.
int orvel_close(orvel_context& ctx);
inline bool orvel_is_open(const orvel_context& ctx) { return ctx.table.is_open(); }
// The slots of the table that are taken.
inline size_t orvel_nactive(const orvel_context& ctx) { return ctx.table.active(); }

// The options of the cache also act on one that is attached later.
int orvel_set_opt(orvel_context& ctx, int option, uint32_t value);
const char* orvel_opt_name(int option);  // null for an unknown one
int orvel_set_ext_cache(orvel_context& ctx, dns_cache_role role, const std::shared_ptr<dns_cache>& cache);

// Replaces the servers by an address, by those of a host, or by the name servers of a zone. Names are
// looked up within the time, by the servers so far, which stay when that fails. Port 0 is the option's.
int orvel_set_dns_server(orvel_context& ctx, std::string_view server, int port, bool byHost,
                         platform::Timeout timeout = platform::kForever);
// Without an address it empties the list.
int orvel_add_dns_server(orvel_context& ctx, std::optional<std::string_view> address, int port);
inline std::vector<platform::Endpoint> orvel_get_dns_servers(const orvel_context& ctx) {
  return ctx.resolver.servers;
}
int orvel_set_pref_zone(orvel_context& ctx, std::string_view zone);
int orvel_add_pref_server(orvel_context& ctx, uint32_t address);

int orvel_zonesmap_reset(orvel_context& ctx);
int orvel_zonesmap_add(orvel_context& ctx, int queryType, std::string_view zone);
int orvel_zonesmap_init_cfg(orvel_context& ctx, const std::string& path);

// The attached caches to a file and back. A damaged file leaves them with what came before the damage.
int orvel_cachesave(const orvel_context& ctx, const std::string& path);
int orvel_cacheload(orvel_context& ctx, const std::string& path);

constexpr int orvel_version() { return 0x04010000; }
constexpr int orvel_build() { return dns_version_code(); }

}  // namespace Quellex
