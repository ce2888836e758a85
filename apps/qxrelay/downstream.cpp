/*
 * Picks the list of mail servers from the configuration and offers them in turn to the caller's
 * connect function until one accepts.
 */
#include "apps/qxrelay/downstream.h"

#include <algorithm>
#include <random>
#include <vector>

#include "engine/base/text.h"
#include "platform/socket.h"

namespace Quellex {

namespace {

std::vector<std::string> serversFor(const ProxyConfig& config) {
  if (!config.mx_lookup.empty()) return platform::lookUpMailExchangers(config.mx_lookup);
  if (config.outgoing_server.empty()) return {"localhost"};
  std::vector<std::string> servers = splitString(config.outgoing_server, ",");
  // One generator for each thread, so concurrent sessions need no lock. For "a,b,c" a remainder of
  // 1 gives the order b, c, a.
  thread_local std::minstd_rand random{std::random_device()()};
  std::rotate(servers.begin(), servers.begin() + static_cast<ptrdiff_t>(random() % servers.size()),
              servers.end());
  return servers;
}

}  // namespace

bool connectDownstream(const ProxyConfig& config, Logger& logger,
                       const std::function<bool(const std::string& host, int32_t port)>& connect) {
  const std::vector<std::string> servers = serversFor(config);
  if (servers.empty()) {
    logger.log(Logger::Level::warning, "No MX records found for domain " + config.mx_lookup);
    logger.log(Logger::Level::error, "Outgoing server list is empty.  Exiting.");
    return false;
  }
  for (const std::string& server : servers) {
    // Without a colon this is the length of the entry, so the whole entry is the host and
    // outgoing_port applies. "b:2525" splits into "b" and 2525.
    const size_t colon = std::min(server.find(':'), server.size());
    const std::string host(trimmed(server.substr(0, colon)));
    const int32_t port = colon < server.size() ? leadingInt(server.substr(colon + 1)) : config.outgoing_port;
    if (host.empty()) continue;
    // Port 0 ends the search at once, unlike an empty host, which is just skipped.
    if (port == 0) return false;
    if (connect(host, port)) return true;
    logger.log(Logger::Level::information, "Could not proxy to " + host + ":" + std::to_string(port));
  }
  logger.log(Logger::Level::error, "Could not connect to any downstream servers.  Exiting");
  return false;
}

}  // namespace Quellex
