#include "engine/sender/lists/auto_ignore.h"

#include <algorithm>
#include <sstream>
#include <utility>
#include <vector>

#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// A data file: when the map was begun, then a line for each network with its hosts, all as numbers.
constexpr const char* kFile = "qxai.bin";

uint32_t networkOf(uint32_t address) { return address & 0xffffff00; }

// Hosts only have to be told apart.
uint32_t numberOf(std::string_view host) {
  const uint32_t ipv4 = ipFromString(host);
  return ipv4 != 0 ? ipv4 : static_cast<uint32_t>(std::hash<std::string_view>()(host));
}

}  // namespace

void QXAutoIgnore::State::expire(int64_t now) {
  begun = std::min(begun, now);  // the clock may have been ahead
  if (!hosts.empty() && !hasExpired(begun, now)) return;
  changed |= !hosts.empty();
  hosts.clear();
  begun = now;
}

// To nine tenths, so that not every new network has to search them all.
void QXAutoIgnore::State::trim() {
  if (hosts.size() <= maxEntries) return;
  std::vector<std::pair<size_t, uint32_t>> sizes;
  for (const auto& [network, seen] : hosts) sizes.emplace_back(seen.size(), network);
  std::ranges::sort(sizes);
  sizes.resize(sizes.size() - (maxEntries - maxEntries / 10));
  for (const auto& [size, network] : sizes) hosts.erase(network);
}

void QXAutoIgnore::setMaxEntries(int32_t networks) {
  debugLog(log_, 8, "QXAutoIgnore: autoignore maxEntries set to %d\n", networks);
  auto state = state_.write();
  state->maxEntries = static_cast<size_t>(std::max(networks, 0));
  state->trim();
}

void QXAutoIgnore::setMinIpsRequired(int32_t hosts) {
  debugLog(log_, 8, "QXAutoIgnore: autoignore minIpsRequired set to %d\n", hosts);
  state_.write()->required = static_cast<size_t>(std::max(hosts, 1));
}

void QXAutoIgnore::setTtl(int64_t seconds) {
  debugLog(log_, 8, "QXAutoIgnore: autoignore TTL set to %d\n", static_cast<int>(seconds));
  state_.write()->ttl = seconds;
}

void QXAutoIgnore::note(uint32_t relay, std::string_view host, int64_t now) {
  if (!enabled_) return;
  auto state = state_.write();
  state->expire(now);
  std::set<uint32_t>& seen = state->hosts[networkOf(relay)];
  if (seen.size() < state->required) state->changed |= seen.insert(numberOf(host)).second;
  state->trim();
}

void QXAutoIgnore::updateIgnoreList(int64_t now) {
  std::set<uint32_t> ignored;
  {
    auto state = state_.write();
    state->expire(now);
    for (const auto& [network, seen] : state->hosts) {
      if (seen.size() >= state->required) ignored.insert(network);
    }
    state->ignored = ignored;
  }
  for (const uint32_t network : ignored)
    debugLog(log_, 3, "AutoIgnore: ignoring %s/24\n", ipToString(network).c_str());
}

bool QXAutoIgnore::ignores(uint32_t address) const {
  return enabled_ && state_.read()->ignored.contains(networkOf(address));
}

QXAutoIgnore::Result QXAutoIgnore::restoreIpMap(const std::filesystem::path& folder, int64_t now) {
  const auto bytes = readFile(folder / kFile);
  std::istringstream lines(bytes ? openDataFile(*bytes, SiteSettings(), false).value_or("") : "");
  int64_t begun = 0;
  if (!(lines >> begun) || begun < 0) return failed;
  if (state_.read()->hasExpired(begun, now)) return expired;

  std::map<uint32_t, std::set<uint32_t>> hosts;
  for (std::string line; std::getline(lines, line);) {
    std::istringstream numbers(line);
    uint32_t network = 0;
    numbers >> network;
    for (uint32_t host = 0; numbers >> host;) hosts[networkOf(network)].insert(host);
  }
  {
    auto state = state_.write();
    state->begun = begun;
    state->hosts = std::move(hosts);
    state->trim();
  }
  updateIgnoreList(now);
  return done;
}

QXAutoIgnore::Result QXAutoIgnore::saveIpMap(const std::filesystem::path& folder) {
  std::string text;
  {
    auto state = state_.write();
    if (!std::exchange(state->changed, false)) return done;
    text = std::to_string(state->begun) + '\n';
    for (const auto& [network, seen] : state->hosts) {
      text += std::to_string(network);
      for (const uint32_t host : seen) text += ' ' + std::to_string(host);
      text += '\n';
    }
  }
  gzbf file;
  if (file.openWrite(folder / kFile, {.digest = true, .ownerOnly = true}) && file.write(text) && file.close())
    return done;
  state_.write()->changed = true;
  return failed;
}

}  // namespace Quellex
