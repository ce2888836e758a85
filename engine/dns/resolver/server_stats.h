#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "engine/dns/wire/time.h"
#include "platform/socket.h"

// What the resolver knows of each server: how it has behaved, and how it wishes to be used.
namespace Quellex {

inline uint64_t dns_server_key(platform::Endpoint server) {
  return uint64_t{server.address} << 16 | server.port;
}

// Times are milliseconds. `retryInterval` is the number of seconds after which a server is measured
// again, 0 for never.
struct dns_srv_stats {
  static constexpr uint16_t kUnknown = 0xffff, kUnknownDeviation = 0x3fff;

  uint64_t sends = 0, timeouts = 0, answers = 0;
  uint16_t rtt = kUnknown;  // smoothed; of a server that is held down, how often its rest has doubled
  uint16_t deviation = kUnknownDeviation;
  uint16_t last_rtt = kUnknown;
  uint16_t interval = kUnknown;  // between replies and timeouts, smoothed
  uint32_t history = 1;          // behind a leading 1 the latest outcomes, 1 for a timeout
  bool outstanding = false, held_down = false, no_edns = false;
  std::optional<dns_time> last_event;
};

void dns_stats_sent(dns_srv_stats& stats);
void dns_stats_reply(dns_srv_stats& stats, int32_t retryInterval, int32_t rtt, dns_time now);
void dns_stats_timeout(dns_srv_stats& stats, int32_t retryInterval, dns_time now);
// The share of timeouts in about the last minute; 0.5 when unknown.
float dns_stats_loss_ratio(const dns_srv_stats& stats);
// When the server is to be measured again.
dns_time dns_stats_rest_until(const dns_srv_stats& stats, int32_t retryInterval);
// After how long a reply is overdue, and what a query to it is expected to cost.
int32_t dns_stats_rto(const dns_srv_stats& stats);
uint32_t dns_stats_expected_ms(const dns_srv_stats& stats);

// The statistics of the servers that were used last.
class dns_stats_cache {
 public:
  // 0 keeps none. To shrink forgets all.
  void set_capacity(size_t capacity);
  void clear();

  const dns_srv_stats* find(platform::Endpoint server) const;
  // Makes a record when there is none; null without capacity. It lasts until the next lookup.
  dns_srv_stats* lookup(platform::Endpoint server);

 private:
  using Entries = std::list<std::pair<uint64_t, dns_srv_stats>>;

  size_t capacity_ = 0;
  Entries entries_;  // the least recently used first
  std::unordered_map<uint64_t, Entries::iterator> index_;
};

// What a server publishes as "bsc2 WEIGHT INTERVAL", and how often it was asked.
struct dns_pref_record {
  static constexpr int32_t kNever = INT32_MAX;

  int32_t valid_until = 0;  // on dns_clock()
  bool probing = false;
  std::optional<int32_t> gap;  // milliseconds between sends, smoothed
  std::optional<dns_time> last_send;
  float factor = 0.984375f;
  int32_t min_interval = kNever;  // milliseconds
  float weight = 16384;

  // Such a server is asked along with the best one.
  bool is_fallback() const { return weight == 0 && min_interval == 0; }
};

void dns_pref_note_send(dns_pref_record& record, dns_time now);
// By how many milliseconds a send now would keep the interval; below 0 it would come too early.
int32_t dns_pref_margin(const dns_pref_record& record, dns_time now);
// DNS_OK also for a text of another kind. Only a valid one changes the record.
int dns_pref_parse_txt(std::string_view text, int32_t ttl, dns_pref_record& record, int32_t now);

}  // namespace Quellex
