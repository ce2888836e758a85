#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/dns/cache/cache.h"
#include "engine/dns/resolver/server_stats.h"
#include "engine/dns/resolver/socket_pool.h"
#include "platform/name_servers.h"

// A resolver and its settings. It has no thread and no lock: one thread at a time sets it up, opens it
// and drives it with the calls of resolver.h.
namespace Quellex {

enum dns_option : int {
  DNS_OPT_FLAGS,        // the query flags that every query gets
  DNS_OPT_TIMEOUT,      // milliseconds for a reply in the first round; it doubles with each
  DNS_OPT_ROUNDS,       // over the servers
  DNS_OPT_NDOTS,        // a name with more labels is asked as it is before the search list
  DNS_OPT_UDPBUF,       // the largest reply; above 512 queries announce it by EDNS
  DNS_OPT_PORT,         // of servers without one
  DNS_OPT_MAXLOOP,      // the steps of an iterative query,
  DNS_OPT_MAXALIAS,     // the aliases that a query follows,
  DNS_OPT_MAXCHILD,     // and how deep it may ask for the addresses of name servers
  DNS_OPT_BSC_SIZE,     // for how many servers statistics are kept
  DNS_OPT_BSC_UPDTIME,  // seconds after which a server is measured again
  DNS_OPT_NSOCK,        // the most sockets at a time
  DNS_OPT_SHSIZE,       // above 0, equal questions share one query
  DNS_OPT_MIN_TTL,      // bounds for the TTLs in answers
  DNS_OPT_MAX_TTL,
  DNS_OPTION_COUNT,
};

enum dns_trace_event : int {
  DNS_TRACE_SENT = 0,
  DNS_TRACE_ACCEPTED = 1,
  DNS_TRACE_ALIAS = 4,
  DNS_TRACE_REFERRAL = 5,
  DNS_TRACE_LATE = 7,
  DNS_TRACE_REJECTED = 0x8000,
  DNS_TRACE_UNMATCHED,
  DNS_TRACE_NO_RECURSION,
  DNS_TRACE_LAME,
  DNS_TRACE_TRUNCATED,
  DNS_TRACE_NO_EDNS,
  DNS_TRACE_SERVER_FAILED,
  DNS_TRACE_NO_RESPONSE,
  DNS_TRACE_FOREIGN_SOA,
  DNS_TRACE_CACHE_HIT = 0x10000,  // perhaps expired
  DNS_TRACE_CACHE_MISS,
  DNS_TRACE_CACHED_DELEGATION,
  DNS_TRACE_CACHED_ALIASES,
  DNS_TRACE_CACHED_SERVER,
  DNS_TRACE_SEND_FAILED = 0x38000,
  DNS_TRACE_RECEIVE_FAILED,
  DNS_TRACE_SOCKET_OPENED,
  DNS_TRACE_SOCKET_CLOSED,
};

struct dns_trace {
  dns_trace_event event;
  std::string_view packet = {};
  platform::Endpoint peer = {};
  int32_t rtt = -1;
  int socket = -1;  // that was opened or closed
  const dns_cached* cached = nullptr;
  void* user = nullptr;  // of the request; each caller of a shared query is told by itself
};

// What servers say unasked, of delegations and their addresses, only leads to servers. It has a cache of its
// own, so that it never answers a question.
enum dns_cache_role : int { DNS_ANSWER_CACHE = 1, DNS_RECURSION_CACHE = 2 };

class dns_machine;

struct dns_ctx {
  // With the default options, and no servers.
  dns_ctx();
  ~dns_ctx();

  // Neither callback may call the resolver.
  std::function<void(const dns_trace&)> trace_callback;
  dns_socket_callback socket_callback;
  // For an event loop of the caller's: told in how long dns_process_timeouts is due, when that changes.
  std::function<void(dns_time delay)> timer_callback;

  std::shared_ptr<dns_cache> answer_cache, recursion_cache;  // or none
  int last_error = DNS_OK;  // why the last submission failed, or how the last query ended

  // To be read freely, and changed through the functions below while it is closed.
  std::array<int32_t, DNS_OPTION_COUNT> options;
  std::vector<platform::Endpoint> servers, roots;
  std::string resolver_file;  // the servers are those that it names; empty once others were chosen
  std::vector<dns_name> search_list;
  std::optional<dns_name> pref_zone;
  std::unordered_map<uint64_t, dns_pref_record> preferences;  // by dns_server_key
  dns_stats_cache stats;
  std::unique_ptr<dns_machine> machine;  // while it is open
};

// Takes the system's name servers and the root servers of the Internet.
void dns_ctx_init(dns_ctx& ctx, const std::string& resolverFile = platform::kResolverFile);
// Takes the name servers anew, also while it is open: they change with the network. False when they are the
// same as before, or there are none, or others were chosen.
bool dns_ctx_refresh_servers(dns_ctx& ctx);
// A closed resolver with the settings, the lists and the trace callback of another, but without its caches,
// its other callbacks and its statistics.
std::unique_ptr<dns_ctx> dns_ctx_new(const dns_ctx& source);
// A list without servers gets 127.0.0.1. DNS_E_INVALID for more sockets than can be managed.
int dns_ctx_open(dns_ctx& ctx);
// Ends every query with DNS_E_TEMPFAIL and forgets the statistics. It can be opened again.
void dns_ctx_close(dns_ctx& ctx);

// A value beyond the option's bounds becomes the bound, but the two of the statistics refuse it with
// DNS_E_INTERNAL. The TTL bounds give DNS_E_BADQUERY when they would cross, and DNS_E_UNSUPPORTED, as
// an unknown option does, when they were stored.
int dns_ctx_set_option(dns_ctx& ctx, int option, int64_t value);
int dns_ctx_get_option(const dns_ctx& ctx, int option, int32_t& value);
// Words such as "timeout:1.5 attempts=4". Unknown ones are skipped; DNS_E_FORMAT at one without a number.
int dns_ctx_parse_options(dns_ctx& ctx, std::string_view text);

void dns_ctx_set_cache(dns_ctx& ctx, dns_cache_role role, const std::shared_ptr<dns_cache>& cache);

// Each gives the new length of its list. DNS_E_TOOMANY beyond 16 servers, DNS_E_INVALID for a text that
// is no address or name. Port 0 stands for the option's, which root servers always get.
int dns_server_add_addr(dns_ctx& ctx, platform::Endpoint server);
int dns_server_add_text(dns_ctx& ctx, std::string_view address);
int dns_root_add_addr(dns_ctx& ctx, platform::Endpoint server);
int dns_root_add_text(dns_ctx& ctx, std::string_view address);
int dns_search_add(dns_ctx& ctx, std::string_view domain);
// Servers that publish their preferences under a zone, at their reversed addresses.
int dns_pref_server_add_addr(dns_ctx& ctx, platform::Endpoint server);
int dns_pref_server_add_text(dns_ctx& ctx, std::string_view address);
int dns_pref_zone_set(dns_ctx& ctx, std::string_view zone);

// What the statistics have on a server. Each gives nothing before the server's first reply or timeout.
const dns_srv_stats* dns_ctx_stats_find(const dns_ctx& ctx, platform::Endpoint server);
std::optional<dns_time> dns_ctx_stats_last_time(const dns_ctx& ctx, platform::Endpoint server);
// Milliseconds, smoothed and of the last reply; nothing either while the server is held down.
std::optional<uint64_t> dns_ctx_stats_rtt(const dns_ctx& ctx, platform::Endpoint server);
std::optional<uint64_t> dns_ctx_stats_last_rtt(const dns_ctx& ctx, platform::Endpoint server);
// Nothing in place of 0. Answers are the replies that say NOERROR or NXDOMAIN.
std::optional<uint64_t> dns_ctx_stats_sends(const dns_ctx& ctx, platform::Endpoint server);
std::optional<uint64_t> dns_ctx_stats_answers(const dns_ctx& ctx, platform::Endpoint server);
std::optional<uint64_t> dns_ctx_stats_timeouts(const dns_ctx& ctx, platform::Endpoint server);

}  // namespace Quellex
