/*
 * Turns the replies and timeouts of each server into estimates of delay and loss, and judges how
 * well a send fits the interval a server has published. A send is marked with dns_stats_sent, and
 * its end goes to dns_stats_reply or dns_stats_timeout, which update the smoothed values and set
 * last_event last, since the smoothing needs the previous one. The remaining statistics functions
 * only read the record. The cache keeps a list in order of use with an index into it. Preference
 * records live apart from it and have their own smoothed gap between sends.
 */
#include "engine/dns/resolver/server_stats.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>

#include "engine/base/text.h"
#include "engine/dns/wire/codes.h"

namespace Quellex {
namespace {

constexpr int kHistoryLength = 30;
constexpr int32_t kMinute = 60'000;
constexpr int kMostDoublings = 8;
constexpr int64_t kLongestRest = 86'400;

// How much of the old value a new sample leaves.
constexpr double kLeastKept = 0.75, kUsuallyKept = 0.9375, kMostKept = 0.984375;

void noteOutcome(dns_srv_stats& stats, bool timedOut) {
  constexpr uint32_t kFull = 1u << kHistoryLength;
  stats.sends = std::max<uint64_t>(stats.sends, 1);
  // The leading 1 marks the length: 1 becomes binary 11 after a timeout and 10 after a reply. From
  // 30 outcomes on the marker stays at bit 30 and the oldest outcome is lost beneath it.
  stats.history = (stats.history % kFull) << 1 | (stats.history & kFull) | timedOut;
  stats.outstanding = false;
}

void noteInterval(dns_srv_stats& stats, dns_time now) {
  const int32_t gap =
      stats.last_event ? std::clamp(dns_time_diff_ms(now, *stats.last_event), 0, kMinute) : kMinute;
  // Half of the old value is kept after a short gap and 0.875 after a full minute. An interval of
  // 60000 followed by a gap of 1000 becomes 30500. The clamp to a minute keeps the result below
  // kUnknown.
  const double kept = std::max(0.875 * gap / kMinute, 0.5);
  const bool first = stats.interval == dns_srv_stats::kUnknown;
  stats.interval = static_cast<uint16_t>(first ? gap : gap * (1 - kept) + kept * stats.interval);
}

void smoothRtt(dns_srv_stats& stats, int32_t retryInterval, int64_t secondsSince) {
  double kept = kMostKept;
  if (secondsSince > 0) {
    // The longer the pause compared with the retry interval, the less the old value counts: twice
    // the interval gives 0.47, raised to 0.75.
    kept = retryInterval == 0
               ? kUsuallyKept
               : std::clamp(kUsuallyKept * retryInterval / secondsSince, kLeastKept, kMostKept);
  }
  const double old = stats.rtt, deviation = stats.deviation, sample = stats.last_rtt;
  // The mean of the squares less the square of the mean gives the variance. From 100 with
  // deviation 0, a sample of 200 at 0.9375 gives a mean of 106, squares of 11875 and a deviation
  // of 25.
  const double squares =
      std::trunc(kept * (deviation * deviation + old * old) + (1 - kept) * sample * sample);
  const double mean = std::trunc(kept * old + (1 - kept) * sample);
  stats.rtt = static_cast<uint16_t>(mean);
  // The cap stays one below kUnknownDeviation, and max keeps rounding errors from giving sqrt a
  // negative number.
  stats.deviation = static_cast<uint16_t>(std::min(std::sqrt(std::max(squares - mean * mean, 0.0)), 16382.0));
}

int32_t smoothedGap(const dns_pref_record& record, dns_time now) {
  const int32_t gap = dns_time_diff_ms(now, *record.last_send);
  const double kept = record.factor;
  return record.gap ? static_cast<int32_t>(std::lround(gap * (1 - kept) + kept * *record.gap)) : gap;
}

template <class Number, class... Format>
bool readWhole(std::string_view text, Number& number, Format... format) {
  // from_chars takes no leading plus, so one is removed here.
  if (text.starts_with('+')) text.remove_prefix(1);
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number, format...);
  return error == std::errc() && end == text.end();
}

}  // namespace

void dns_stats_sent(dns_srv_stats& stats) {
  ++stats.sends;
  stats.outstanding = true;
}

void dns_stats_reply(dns_srv_stats& stats, int32_t retryInterval, int32_t rtt, dns_time now) {
  stats.last_rtt = static_cast<uint16_t>(std::clamp(rtt, 0, dns_srv_stats::kUnknown - 1));
  // While unknown or held down, rtt holds no round trip that could be smoothed, so this sample
  // starts afresh.
  if (stats.rtt == dns_srv_stats::kUnknown || stats.held_down || !stats.last_event) {
    stats.held_down = false;
    stats.rtt = stats.last_rtt;
    stats.deviation = 0;
  } else {
    smoothRtt(stats, retryInterval, (now - *stats.last_event).seconds());
  }
  noteOutcome(stats, false);
  if (stats.last_event) noteInterval(stats, now);
  stats.last_event = now;
}

void dns_stats_timeout(dns_srv_stats& stats, int32_t retryInterval, dns_time now) {
  ++stats.timeouts;
  noteOutcome(stats, true);
  noteInterval(stats, now);
  if (stats.held_down) {
    // The count grows only if the full rest had passed, so several timeouts in a row don't
    // lengthen it at once.
    const bool rested = now.seconds() - stats.last_event->seconds() >= int64_t{retryInterval} << stats.rtt;
    if (rested && stats.rtt < kMostDoublings) ++stats.rtt;
  } else if (dns_stats_loss_ratio(stats) > 0.9f) {
    stats.held_down = true;
    // From here on rtt counts doublings, until a reply ends the hold.
    stats.rtt = 0;
    stats.deviation = dns_srv_stats::kUnknownDeviation;
    stats.last_rtt = dns_srv_stats::kUnknown;
  }
  stats.last_event = now;
}

float dns_stats_loss_ratio(const dns_srv_stats& stats) {
  int window = static_cast<int>(std::bit_width(stats.history)) - 1;
  // An interval of 3000 ms limits the window to the latest 20 outcomes. At least one counts, and
  // an interval of 0 sets no limit.
  if (stats.interval != dns_srv_stats::kUnknown && stats.interval > 0) {
    window = std::min(window, std::max(kMinute / stats.interval, 1));
  }
  if (window == 0) return 0.5f;
  return static_cast<float>(std::popcount(stats.history % (1u << window))) / static_cast<float>(window);
}

dns_time dns_stats_rest_until(const dns_srv_stats& stats, int32_t retryInterval) {
  // An outstanding send will bring its own outcome, so no second measurement falls due meanwhile.
  if (retryInterval == 0 || stats.outstanding) return dns_time::infinite();
  if (!stats.last_event) return {};
  const int64_t rest = std::min(int64_t{retryInterval} << (stats.held_down ? stats.rtt : 0), kLongestRest);
  return *stats.last_event + dns_time::fromMilliseconds(rest * 1000);
}

int32_t dns_stats_rto(const dns_srv_stats& stats) {
  // The floor of 4 leaves some slack for a steady server: 100 ms without deviation gives 112.
  return stats.rtt + 3 * std::max<int32_t>(stats.deviation, 4);
}

uint32_t dns_stats_expected_ms(const dns_srv_stats& stats) {
  const double loss = dns_stats_loss_ratio(stats), usual = stats.rtt + stats.deviation;
  // A loss costs the wait and then a usual round trip. For rtt 100, deviation 0 and half lost: 0.5
  // * (112 + 100) + 0.5 * 100 = 156.
  return static_cast<uint32_t>(std::lround(loss * (dns_stats_rto(stats) + usual) + (1 - loss) * usual));
}

void dns_stats_cache::set_capacity(size_t capacity) {
  // lookup evicts only when the size equals the capacity, so the list must never be longer than
  // that.
  if (capacity < capacity_) clear();
  capacity_ = capacity;
}

void dns_stats_cache::clear() {
  entries_.clear();
  index_.clear();
}

const dns_srv_stats* dns_stats_cache::find(platform::Endpoint server) const {
  const auto found = index_.find(dns_server_key(server));
  return found == index_.end() ? nullptr : &found->second->second;
}

dns_srv_stats* dns_stats_cache::lookup(platform::Endpoint server) {
  if (capacity_ == 0) return nullptr;
  const uint64_t key = dns_server_key(server);
  if (const auto found = index_.find(key); found != index_.end()) {
    // splice moves the node without invalidating its iterator, so the index needs no change.
    entries_.splice(entries_.end(), entries_, found->second);
    return &entries_.back().second;
  }
  if (entries_.size() == capacity_) {
    // The index entry goes first, since its key is read from the list entry.
    index_.erase(entries_.front().first);
    entries_.pop_front();
  }
  index_[key] = entries_.emplace(entries_.end(), key, dns_srv_stats());
  return &entries_.back().second;
}

void dns_pref_note_send(dns_pref_record& record, dns_time now) {
  if (record.last_send && now < *record.last_send) return;
  // The gap is measured from the previous send, so it comes before the new time is stored.
  if (record.last_send) record.gap = smoothedGap(record, now);
  record.last_send = now;
}

int32_t dns_pref_margin(const dns_pref_record& record, dns_time now) {
  if (!record.last_send) return 0;
  if (record.min_interval == dns_pref_record::kNever || now < *record.last_send) return INT32_MIN;
  return smoothedGap(record, now) - record.min_interval;
}

int dns_pref_parse_txt(std::string_view text, int32_t ttl, dns_pref_record& record, int32_t now) {
  if (ttl <= 0) return DNS_E_INVALID;
  if (text.empty()) return DNS_E_NODATA;
  const auto words = splitViews(trimmed(text.substr(0, text.find('\0'))), " \t\r\n", false, true);
  if (!startsWithNoCase(words[0], "bsc")) return DNS_OK;

  uint32_t version = 0, interval = 0;
  float weight = 0;
  const bool read = words.size() == 3 && readWhole(words[0].substr(3), version) &&
                    readWhole(words[1], weight, std::chars_format::fixed) && readWhole(words[2], interval);
  // A weight of 0 is valid only with interval 0, which makes a fallback. "nan" can be read as a
  // number but fails these comparisons.
  const bool inRange = weight == 0 ? interval == 0 : weight >= 1.0f / 16384 && weight <= 16384;
  if (!read || version != 2 || !inRange || interval >= dns_pref_record::kNever) return DNS_E_PROTOCOL;

  record.weight = weight;
  record.min_interval = static_cast<int32_t>(interval);
  // An interval of 1000 or 0 gives 0.9375; 500 is capped at 0.984375 and 2000 raised to 0.75.
  record.factor = static_cast<float>(
      std::clamp(kUsuallyKept * 1000 / (interval ? interval : 1000), kLeastKept, kMostKept));
  record.valid_until = static_cast<int32_t>(std::min<int64_t>(int64_t{now} + ttl, INT32_MAX));
  return DNS_OK;
}

}  // namespace Quellex
