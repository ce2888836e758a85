#include "engine/dns/resolver/context.h"

#include <algorithm>
#include <utility>

#include "engine/base/address_text.h"
#include "engine/dns/resolver/machine.h"

namespace Quellex {
namespace {

constexpr size_t kMostServers = 16;
constexpr size_t kSearchListBytes = 1023;
constexpr int32_t kMostSockets = 16384;

// A to M.
constexpr std::string_view kRootHints[] = {
    "198.41.0.4",   "170.247.170.2", "192.33.4.12",   "199.7.91.13",   "192.203.230.10",
    "192.5.5.241",  "192.112.36.4",  "198.97.190.53", "192.36.148.17", "192.58.128.30",
    "193.0.14.129", "199.7.83.42",   "202.12.27.33",
};

struct Option {
  std::array<std::string_view, 2> names;
  int32_t byDefault, least, most;
};

constexpr Option kOptions[DNS_OPTION_COUNT] = {
    {{}, 0, 0, 0},
    {{"retrans", "timeout"}, 4000, 1, 300'000},
    {{"retry", "attempts"}, 3, 1, 50},
    {{"ndots"}, 1, 0, 1000},
    {{"udpbuf"}, 4096, 512, 65535},
    {{"port"}, 53, 1, 65535},
    {{"maxloop"}, 100, 1, 32767},
    {{"maxalias"}, 16, 1, 127},
    {{"maxchild"}, 4, 1, 127},
    {{"bsc_size"}, 0, 0, 262'144},
    {{"bsc_updtime", "bsc_uptime"}, 0, 0, 86'400},
    {{"nsock"}, 1, 1, 65535},
    {{"shsize"}, 0, 0, INT32_MAX},
    {{}, 0, -kDnsLongestTtl, kDnsLongestTtl},
    {{}, kDnsLongestTtl, -kDnsLongestTtl, kDnsLongestTtl},
};

int setTtlBound(dns_ctx& ctx, int option, int64_t value) {
  const auto bound = static_cast<int32_t>(std::clamp<int64_t>(value, -kDnsLongestTtl, kDnsLongestTtl));
  const bool crosses =
      option == DNS_OPT_MIN_TTL ? bound > ctx.options[DNS_OPT_MAX_TTL] : bound < ctx.options[DNS_OPT_MIN_TTL];
  if (crosses) return DNS_E_BADQUERY;
  ctx.options[option] = bound;
  return DNS_E_UNSUPPORTED;
}

int64_t takeDigits(std::string_view& text) {
  int64_t number = 0;
  for (; !text.empty() && isDigit(text[0]); text.remove_prefix(1)) {
    number = std::min<int64_t>(number * 10 + (text[0] - '0'), UINT32_MAX);
  }
  return number;
}

int64_t milliseconds(std::string_view seconds) {
  const int64_t whole = takeDigits(seconds);
  std::string digits(
      seconds.starts_with('.') ? seconds.substr(1, seconds.find_first_not_of("0123456789", 1) - 1) : "");
  digits.resize(6, '0');
  return whole * 1000 + (leadingInt(digits) + 500) / 1000;
}

int parseOption(dns_ctx& ctx, std::string_view word) {
  for (int option = 0; option < DNS_OPTION_COUNT; ++option) {
    for (const std::string_view name : kOptions[option].names) {
      if (name.empty() || !word.starts_with(name)) continue;
      word.remove_prefix(name.size());
      if (word.size() < 2 || (word[0] != ':' && word[0] != '=') || !isDigit(word[1])) return DNS_E_FORMAT;
      word.remove_prefix(1);
      dns_ctx_set_option(ctx, option, option == DNS_OPT_TIMEOUT ? milliseconds(word) : takeDigits(word));
      return DNS_OK;
    }
  }
  return DNS_OK;
}

int add(std::vector<platform::Endpoint>& list, platform::Endpoint server) {
  if (list.size() == kMostServers) return DNS_E_TOOMANY;
  list.push_back(server);
  return static_cast<int>(list.size());
}

int add(std::vector<platform::Endpoint>& list, std::string_view text) {
  const auto address = ipv4Number(text);
  return address ? add(list, platform::Endpoint{*address}) : DNS_E_INVALID;
}

void givePorts(dns_ctx& ctx) {
  const auto port = static_cast<uint16_t>(ctx.options[DNS_OPT_PORT]);
  for (platform::Endpoint& root : ctx.roots) root.port = port;
  for (platform::Endpoint& server : ctx.servers) {
    if (server.port == 0) server.port = port;
  }
  for (const auto& [key, record] : std::exchange(ctx.preferences, {})) {
    ctx.preferences.emplace(static_cast<uint16_t>(key) == 0 ? key | port : key, record);
  }
}

std::optional<uint64_t> measured(const dns_srv_stats* stats, uint16_t dns_srv_stats::*time) {
  if (!stats || stats->held_down || stats->*time == dns_srv_stats::kUnknown) return std::nullopt;
  return stats->*time;
}

std::optional<uint64_t> counted(const dns_srv_stats* stats, uint64_t dns_srv_stats::*counter) {
  if (!stats || stats->*counter == 0) return std::nullopt;
  return stats->*counter;
}

}  // namespace

dns_ctx::dns_ctx() { std::ranges::transform(kOptions, options.begin(), &Option::byDefault); }

dns_ctx::~dns_ctx() { dns_ctx_close(*this); }

void dns_ctx_init(dns_ctx& ctx, const std::string& resolverFile) {
  ctx.servers.clear();
  ctx.roots.clear();
  for (const uint32_t address : platform::nameServers(resolverFile)) dns_server_add_addr(ctx, {address});
  for (const std::string_view address : kRootHints) dns_root_add_text(ctx, address);
  ctx.resolver_file = resolverFile;
}

bool dns_ctx_refresh_servers(dns_ctx& ctx) {
  if (ctx.resolver_file.empty()) return false;
  const auto port = static_cast<uint16_t>(ctx.options[DNS_OPT_PORT]);
  std::vector<platform::Endpoint> servers;
  for (const uint32_t address : platform::nameServers(ctx.resolver_file)) add(servers, {address, port});
  if (servers.empty() || servers == ctx.servers) return false;
  ctx.servers = std::move(servers);
  return true;
}

std::unique_ptr<dns_ctx> dns_ctx_new(const dns_ctx& source) {
  auto ctx = std::make_unique<dns_ctx>();
  ctx->trace_callback = source.trace_callback;
  ctx->options = source.options;
  ctx->servers = source.servers;
  ctx->resolver_file = source.resolver_file;
  ctx->roots = source.roots;
  ctx->search_list = source.search_list;
  ctx->pref_zone = source.pref_zone;
  ctx->preferences = source.preferences;
  for (auto& [server, preference] : ctx->preferences) preference.probing = false;  // that is the source's
  ctx->stats.set_capacity(ctx->options[DNS_OPT_BSC_SIZE]);
  return ctx;
}

int dns_ctx_open(dns_ctx& ctx) {
  if (ctx.machine) return DNS_OK;
  if (ctx.options[DNS_OPT_NSOCK] > kMostSockets) return ctx.last_error = DNS_E_INVALID;
  if (ctx.servers.empty()) ctx.servers = {{platform::kLoopbackAddress}};
  if (ctx.roots.empty()) ctx.roots = {{platform::kLoopbackAddress}};
  givePorts(ctx);
  ctx.machine = std::make_unique<dns_machine>(ctx);
  if (ctx.socket_callback) ctx.socket_callback(DNS_POOL_OPENED, -1);
  return DNS_OK;
}

void dns_ctx_close(dns_ctx& ctx) {
  if (!ctx.machine) return;
  ctx.machine->close();
  ctx.machine.reset();
  ctx.stats.clear();
  if (ctx.socket_callback) ctx.socket_callback(DNS_POOL_CLOSED, -1);
}

int dns_ctx_set_option(dns_ctx& ctx, int option, int64_t value) {
  if (option < 0 || option >= DNS_OPTION_COUNT) return DNS_E_UNSUPPORTED;
  if (option >= DNS_OPT_MIN_TTL) return setTtlBound(ctx, option, value);
  int32_t& setting = ctx.options[option];
  if (option == DNS_OPT_FLAGS) {
    setting = static_cast<int32_t>(value & 0xffff0000);
    return DNS_OK;
  }

  const Option& bounds = kOptions[option];
  if (value < 0 && option != DNS_OPT_TIMEOUT) value = UINT32_MAX;  // counts have no sign
  if (value > bounds.most && (option == DNS_OPT_BSC_SIZE || option == DNS_OPT_BSC_UPDTIME))
    return DNS_E_INTERNAL;
  setting = static_cast<int32_t>(std::clamp<int64_t>(value, bounds.least, bounds.most));
  if (option == DNS_OPT_BSC_SIZE) {
    setting = (setting + 9) / 10 * 10;
    ctx.stats.set_capacity(setting);
  }
  return DNS_OK;
}

int dns_ctx_get_option(const dns_ctx& ctx, int option, int32_t& value) {
  if (option < 0 || option >= DNS_OPT_MIN_TTL) return DNS_E_UNSUPPORTED;
  value = ctx.options[option];
  return DNS_OK;
}

int dns_ctx_parse_options(dns_ctx& ctx, std::string_view text) {
  for (const std::string_view word : splitViews(text, " \t\r\n")) {
    if (const int result = parseOption(ctx, word); result != DNS_OK) return result;
  }
  return DNS_OK;
}

void dns_ctx_set_cache(dns_ctx& ctx, dns_cache_role role, const std::shared_ptr<dns_cache>& cache) {
  (role == DNS_ANSWER_CACHE ? ctx.answer_cache : ctx.recursion_cache) = cache;
}

int dns_server_add_addr(dns_ctx& ctx, platform::Endpoint server) { return add(ctx.servers, server); }
int dns_server_add_text(dns_ctx& ctx, std::string_view address) { return add(ctx.servers, address); }
int dns_root_add_addr(dns_ctx& ctx, platform::Endpoint server) { return add(ctx.roots, server); }
int dns_root_add_text(dns_ctx& ctx, std::string_view address) { return add(ctx.roots, address); }

int dns_search_add(dns_ctx& ctx, std::string_view domain) {
  const auto name = dns_text_to_name(domain);
  size_t bytes = 0;
  for (const dns_name& earlier : ctx.search_list) bytes += earlier.size();
  if (!name || bytes + name->size() > kSearchListBytes) return DNS_E_INVALID;
  ctx.search_list.push_back(*name);
  return static_cast<int>(ctx.search_list.size());
}

int dns_pref_server_add_addr(dns_ctx& ctx, platform::Endpoint server) {
  ctx.preferences.try_emplace(dns_server_key(server));
  return static_cast<int>(ctx.preferences.size());
}

int dns_pref_server_add_text(dns_ctx& ctx, std::string_view address) {
  const auto number = ipv4Number(address);
  return number ? dns_pref_server_add_addr(ctx, {*number}) : DNS_E_INVALID;
}

int dns_pref_zone_set(dns_ctx& ctx, std::string_view zone) {
  const auto name = dns_text_to_name(zone);
  if (name) ctx.pref_zone = name;
  return name ? DNS_OK : DNS_E_INVALID;
}

const dns_srv_stats* dns_ctx_stats_find(const dns_ctx& ctx, platform::Endpoint server) {
  const dns_srv_stats* stats = ctx.stats.find(server);
  return stats && stats->last_event ? stats : nullptr;
}

std::optional<dns_time> dns_ctx_stats_last_time(const dns_ctx& ctx, platform::Endpoint server) {
  const dns_srv_stats* stats = dns_ctx_stats_find(ctx, server);
  return stats ? stats->last_event : std::nullopt;
}

std::optional<uint64_t> dns_ctx_stats_rtt(const dns_ctx& ctx, platform::Endpoint server) {
  return measured(dns_ctx_stats_find(ctx, server), &dns_srv_stats::rtt);
}

std::optional<uint64_t> dns_ctx_stats_last_rtt(const dns_ctx& ctx, platform::Endpoint server) {
  return measured(dns_ctx_stats_find(ctx, server), &dns_srv_stats::last_rtt);
}

std::optional<uint64_t> dns_ctx_stats_sends(const dns_ctx& ctx, platform::Endpoint server) {
  return counted(dns_ctx_stats_find(ctx, server), &dns_srv_stats::sends);
}

std::optional<uint64_t> dns_ctx_stats_answers(const dns_ctx& ctx, platform::Endpoint server) {
  return counted(dns_ctx_stats_find(ctx, server), &dns_srv_stats::answers);
}

std::optional<uint64_t> dns_ctx_stats_timeouts(const dns_ctx& ctx, platform::Endpoint server) {
  return counted(dns_ctx_stats_find(ctx, server), &dns_srv_stats::timeouts);
}

}  // namespace Quellex
