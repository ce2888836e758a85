/*
 * Does the arithmetic on single records. At a save zendo_recalc_index blends the counts into
 * slowly moving indexes, and it has to run before zendo_reset_counts, which sets those counts to
 * 0. What the reset takes out, zendo_give_back can add again. Counters and IP values share one
 * layout, first short-term counts, then long-term counts, then the rest, and the constants below
 * mark its borders. IP and rule values are indexed without a check of their length, so a record
 * needs the length that zendo_first_attributes gives it.
 */
#include "engine/zendo/statistics/stat_record.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace Quellex {
namespace {

constexpr uint32_t kMaxCount = std::numeric_limits<uint32_t>::max();

constexpr int typeOf(zendo_feature_code code) { return code - ZENDO_FEATURE_BASE; }

// The first counters and IP values are those of the short term, then come those
// of the long one.
constexpr size_t kShortCounters = ZENDO_MESSAGES_ALL;
constexpr size_t kCounted = ZENDO_COUNT_INDEX_ALL;
constexpr size_t kShortIpValues = ZENDO_IP_PERIOD_MESSAGES;
constexpr size_t kCountedIpValues = ZENDO_IP_TRAFFIC_INDEX;

// How far an index follows: it starts at the count, rises fast and falls slowly.
uint64_t weightOf(uint64_t index, uint64_t count) { return index == 0 ? 0 : count > index ? 9 : 24; }

// An average of index and count with the weights of weightOf and 10: from 100, a count of 200
// gives (900 + 2000) / 19 = 152, a count of 0 gives 2400 / 34 = 70. It lies between the two, so
// the cast loses nothing; the products need 64 bits.
void follow(uint32_t& index, uint32_t count) {
  const uint64_t weight = weightOf(index, count);
  index = static_cast<uint32_t>((index * weight + count * uint64_t{10}) / (weight + 10));
}

// How often greylisting changed its mind, weighed by the traffic.
void followSwitches(std::vector<uint32_t>& values) {
  uint32_t& index = values[ZENDO_IP_GREY_SWITCH_INDEX];
  // In double, as index * traffic can outgrow 64 bits. The result averages the old index, weighed
  // by traffic, and the switches, weighed by 10 * invoked: 4 invoked, 3 switched and an index of 0
  // give 120 / 40 = 3. With a divisor of 0 the index stays.
  const double invoked = values[ZENDO_IP_PERIOD_GREY_INVOKED];
  const double product = invoked * values[ZENDO_IP_PERIOD_GREY_SWITCHED];
  const double weight = index == 0 ? 0 : product > index ? 9 : 24;
  const double traffic = values[ZENDO_IP_TRAFFIC_INDEX] * weight;
  const double divisor = traffic + 10 * invoked;
  if (divisor > 0)
    index = static_cast<uint32_t>(std::min<double>((index * traffic + product * 10) / divisor, kMaxCount));
}

void recalcIpIndexes(std::vector<uint32_t>& values) {
  // Goes first, because followSwitches weighs with the new traffic index.
  follow(values[ZENDO_IP_TRAFFIC_INDEX], values[ZENDO_IP_PERIOD_MESSAGES]);
  followSwitches(values);
  const uint64_t images = values[ZENDO_IP_PERIOD_IMAGES];
  const uint64_t unique = values[ZENDO_IP_PERIOD_UNIQUE_IMAGES];
  // In 128ths: 5 unique of 10 images give 64.
  const uint64_t share = images ? unique * 128 / images : 0;
  follow(values[ZENDO_IP_UNIQUE_IMAGES_INDEX], static_cast<uint32_t>(std::min<uint64_t>(share, kMaxCount)));
  // The long values lie in the same order as those of the period, so one offset serves the whole
  // run.
  for (size_t i = ZENDO_IP_PERIOD_UNIQUE_IMAGES; i <= ZENDO_IP_PERIOD_GREY_SWITCHED; ++i)
    follow(values[i + ZENDO_IP_UNIQUE_IMAGES_LONG - ZENDO_IP_PERIOD_UNIQUE_IMAGES], values[i]);
}

void mergeIp(std::vector<uint32_t>& values, const std::vector<uint32_t>& posted) {
  for (size_t i = 0; i < kCountedIpValues; ++i) values[i] = zendo_add_counts(values[i], posted[i]);
  // These are replaced by the latest, not added; the end of the range,
  // ZENDO_IP_PASSIVE_PORT25_STATUS, is not copied.
  std::copy(&posted[ZENDO_IP_PORT25_STATUS], &posted[ZENDO_IP_PASSIVE_PORT25_STATUS],
            &values[ZENDO_IP_PORT25_STATUS]);
  const uint32_t outcome = posted[ZENDO_IP_LAST_OUTCOME];
  if (outcome != ZENDO_GREY_ACCEPTED && outcome != ZENDO_GREY_DELAYED) return;
  uint32_t& last = values[ZENDO_IP_LAST_OUTCOME];
  // The outcome is one of the two here, so the sum fits only if the last one was the other.
  if (last + outcome == ZENDO_GREY_ACCEPTED + ZENDO_GREY_DELAYED) {
    for (size_t i : {ZENDO_IP_GREY_SWITCHED, ZENDO_IP_PERIOD_GREY_SWITCHED})
      values[i] = zendo_add_counts(values[i], 1);
  }
  last = outcome;
}

void mergeRule(std::vector<uint32_t>& values, const std::vector<uint32_t>& posted) {
  constexpr uint32_t kWindow = 100;
  uint32_t& least = values[ZENDO_RULE_MIN];
  if (least == 0 || posted[ZENDO_RULE_MIN] < least) least = posted[ZENDO_RULE_MIN];
  values[ZENDO_RULE_MAX] = std::max(values[ZENDO_RULE_MAX], posted[ZENDO_RULE_MAX]);

  uint32_t& base = values[ZENDO_RULE_WINDOW_BASE];
  uint32_t& sum = values[ZENDO_RULE_SUM];
  uint32_t& count = values[ZENDO_RULE_COUNT];
  sum = zendo_add_counts(sum, posted[ZENDO_RULE_AVERAGE]);
  // The 100th value closes the window: its sum becomes the base and a new window starts. The
  // average then spans both: after a window with the sum 4930, a 5000 gives 9930 / 101 = 98.
  if (++count >= kWindow) {
    base = sum;
    sum = count = 0;
  }
  const uint64_t valuesInSum = base ? kWindow + count : count;
  values[ZENDO_RULE_AVERAGE] = valuesInSum ? static_cast<uint32_t>((uint64_t{base} + sum) / valuesInSum) : 0;
}

}  // namespace

// Compares with a difference, which can't wrap as a + b could.
uint32_t zendo_add_counts(uint32_t a, uint32_t b) { return a > kMaxCount - b ? kMaxCount : a + b; }

bool zendo_is_ip_type(int type) { return type == typeOf(ZENDO_IP) || type == typeOf(ZENDO_IP6); }

size_t zendo_value_count(int type) {
  if (zendo_is_ip_type(type)) return ZENDO_IP_VALUES;
  if (type == typeOf(ZENDO_RULE)) return ZENDO_RULE_VALUES;
  if (type == typeOf(ZENDO_SUMMARY)) return ZENDO_SUMMARY_VALUES;
  return 0;
}

zendo_attributes zendo_first_attributes(int type, const zendo_attributes& posted) {
  zendo_attributes attributes = posted;
  attributes.values.resize(zendo_value_count(type));
  // The first value opens the window, so a 20 after a 10 gives 30 / 2 = 15. With no values posted
  // the count stays 0.
  if (type == typeOf(ZENDO_RULE) && !posted.values.empty()) {
    attributes.values[ZENDO_RULE_SUM] = attributes.values[ZENDO_RULE_AVERAGE];
    attributes.values[ZENDO_RULE_COUNT] = 1;
  }
  return attributes;
}

void zendo_update_ext_value(zendo_stat_record& record, const zendo_attributes& posted) {
  if (posted.values.size() == record.attributes.values.size()) {
    if (zendo_is_ip_type(record.type)) mergeIp(record.attributes.values, posted.values);
    if (record.type == typeOf(ZENDO_RULE)) mergeRule(record.attributes.values, posted.values);
  }
  if (record.type == typeOf(ZENDO_RULE) && !posted.data.empty()) record.attributes.data = posted.data;
}

void zendo_recalc_index(zendo_stat_record& record, bool short_term_only) {
  zendo_counters& counters = record.counters;
  for (size_t i = 0; i < 3; ++i) {
    // The three indexes lie in the order of their counts. Message counts wait for a long save, as
    // a short one doesn't reset them.
    follow(counters[ZENDO_COUNT_INDEX_ALL + i], counters[ZENDO_COUNT_ALL + i]);
    if (!short_term_only) follow(counters[ZENDO_MESSAGES_INDEX_ALL + i], counters[ZENDO_MESSAGES_ALL + i]);
  }
  if (!short_term_only && zendo_is_ip_type(record.type)) recalcIpIndexes(record.attributes.values);
}

bool zendo_is_active(const zendo_stat_record& record, bool short_term_only) {
  if (record.counters[ZENDO_COUNT_ALL] != 0) return true;
  // For these types the short-term values decide, in a long save too.
  if (zendo_is_ip_type(record.type)) {
    const uint32_t* values = record.attributes.values.data();
    return std::any_of(values, values + kShortIpValues, [](uint32_t value) { return value != 0; });
  }
  return !short_term_only && record.counters[ZENDO_MESSAGES_ALL] != 0;
}

zendo_stat_record zendo_reset_counts(zendo_stat_record& record, bool short_term_only) {
  // First a copy, which may fail; then both lose what the other has.
  zendo_stat_record taken = record;
  // Left keeps what lies from count on, out what lies before it, so the two add up to the old
  // record.
  auto divide = [](auto& left, auto& out, size_t count) {
    std::fill_n(left.begin(), count, 0);
    std::fill(out.begin() + static_cast<ptrdiff_t>(count), out.end(), 0);
  };
  divide(record.counters, taken.counters, short_term_only ? kShortCounters : kCounted);
  if (zendo_is_ip_type(record.type))
    divide(record.attributes.values, taken.attributes.values,
           short_term_only ? kShortIpValues : kCountedIpValues);
  // Zeros of the same length, by which zendo_give_back sees that nothing new has come.
  if (record.type == typeOf(ZENDO_RAW)) std::ranges::fill(record.attributes.data, '\0');
  return taken;
}

void zendo_give_back(zendo_stat_record& record, const zendo_stat_record& taken) {
  auto add = [](auto& to, const auto& from) {
    std::ranges::transform(to, from, to.begin(), zendo_add_counts);
  };
  // The indexes in taken are 0, so those of the record stay as they are.
  add(record.counters, taken.counters);
  if (zendo_is_ip_type(record.type)) add(record.attributes.values, taken.attributes.values);
  // Data that came in meanwhile is newer.
  std::string& data = record.attributes.data;
  if (!taken.attributes.data.empty() && data.find_first_not_of('\0') == std::string::npos)
    data = taken.attributes.data;
}

unsigned zendo_default_range(const zendo_stat_record& record, unsigned highest) {
  // For a highest of 30 this is 14, so worth and bias together reach 28; only ZENDO_RAW gets the
  // highest itself.
  const double half = highest / 2 - 1.0;
  double share = 1;
  switch (record.type + ZENDO_FEATURE_BASE) {
    case ZENDO_RAW:
      return highest;
    case ZENDO_URL:
    case ZENDO_EMAIL:
    case ZENDO_KALTODOMAIN:
    case ZENDO_IPTEXT:
      share = 0.1;
      break;
    case ZENDO_DOMAIN:
    case ZENDO_FROMEMAIL:
    case ZENDO_HEADERTOEMAIL:
    case ZENDO_RCPTTOEMAIL:
    case ZENDO_SMTPFROMEMAIL:
      share = 0.4;
      break;
    case ZENDO_PHONE:
    case ZENDO_IPDOMAIN:
    case ZENDO_IP6DOMAIN:
      share = 0.25;
      break;
    case ZENDO_HEADERTOUSER:
    case ZENDO_FROMUSER:
    case ZENDO_RCPTTOUSER:
    case ZENDO_SMTPFROMUSER:
      share = 0.5;
      break;
    case ZENDO_RFDOMAIN1:
    case ZENDO_RFDOMAIN2:
      share = 0.75;
      break;
    case ZENDO_IP:
    case ZENDO_IP6: {
      const std::vector<uint32_t>& values = record.attributes.values;
      if (values[ZENDO_IP_PERIOD_MESSAGES] == 0 && values[ZENDO_IP_TRAFFIC_INDEX] == 0) share = 0.7;
      break;
    }
  }
  const double all = record.counters[ZENDO_COUNT_ALL];
  const double ham = record.counters[ZENDO_COUNT_HAM];
  const double spam = record.counters[ZENDO_COUNT_SPAM];
  // 1 for a one-sided feature, 0 while nothing is counted. A ZENDO_DOMAIN with 8 in all and a
  // difference of 4 gets 5 + 7 = 12 when the highest is 30.
  const double bias = all > 0 ? std::min(std::abs(ham - spam) / all, 1.0) : 0;
  return static_cast<unsigned>(half * share) + static_cast<unsigned>(half * bias);
}

}  // namespace Quellex
