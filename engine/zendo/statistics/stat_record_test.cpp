/*
 * Puts single records through growing, ageing and ranking and compares them with results worked
 * out by hand. recordOf makes a record of a given type; the cases then set its counts directly or
 * post attributes to it, and look at indexes, switches, averages or ranks.
 */
#include "engine/zendo/statistics/stat_record.h"

#include <gtest/gtest.h>

#include <limits>

namespace Quellex {
namespace {

zendo_stat_record recordOf(int code, const zendo_counters& counters = {}) {
  zendo_stat_record record;
  record.type = static_cast<uint8_t>(code - ZENDO_FEATURE_BASE);
  record.feature = "x";
  record.counters = counters;
  // Gives IP records their full row of values, which zendo_recalc_index reads unchecked.
  record.attributes = zendo_first_attributes(record.type, {});
  return record;
}

TEST(ZendoStatRecord, IndexesRiseFastAndFallSlowly) {
  constexpr uint32_t kMost = std::numeric_limits<uint32_t>::max();
  // On the way down 100 * 24 / 34 = 70, on the way up (100 * 9 + 200 * 10) / 19 = 152. An index of
  // 0 has no weight and takes the count as it is; the largest numbers would show an overflow of
  // the products.
  const struct {
    uint32_t index, count, next;
  } cases[] = {{100, 0, 70}, {100, 200, 152}, {0, 5, 5}, {0, 0, 0}, {kMost, kMost, kMost}};
  for (const auto& [index, count, next] : cases) {
    zendo_stat_record record = recordOf(ZENDO_WORD, {count});
    record.counters[ZENDO_COUNT_INDEX_ALL] = index;
    // A long-term count, whose index must stay 0 in a short save.
    record.counters[ZENDO_MESSAGES_SPAM] = count;
    zendo_recalc_index(record, true);
    EXPECT_EQ(record.counters[ZENDO_COUNT_INDEX_ALL], next) << index << ", " << count;
    EXPECT_EQ(record.counters[ZENDO_MESSAGES_INDEX_SPAM], 0u);
  }
}

TEST(ZendoStatRecord, IpIndexesFollowTheirPeriod) {
  zendo_stat_record record = recordOf(ZENDO_IP);
  std::vector<uint32_t>& values = record.attributes.values;
  values[ZENDO_IP_PERIOD_UNIQUE_IMAGES] = 5;
  values[ZENDO_IP_PERIOD_IMAGES] = 10;
  values[ZENDO_IP_PERIOD_GREY_INVOKED] = 4;
  values[ZENDO_IP_PERIOD_GREY_SWITCHED] = 3;
  zendo_recalc_index(record, false);
  EXPECT_EQ(values[ZENDO_IP_UNIQUE_IMAGES_INDEX], 64u);
  EXPECT_EQ(values[ZENDO_IP_IMAGES_LONG], 10u);
  EXPECT_EQ(values[ZENDO_IP_GREY_SWITCH_INDEX], 3u);
}

TEST(ZendoStatRecord, CountsOppositeGreylistingOutcomesAsSwitches) {
  zendo_stat_record record = recordOf(ZENDO_IP6);
  // The first outcome has none before it and the last repeats its predecessor, so neither is a
  // switch.
  for (uint32_t outcome : {2, 4, 1, 2, 2}) {
    zendo_attributes posted = recordOf(ZENDO_IP6).attributes;
    posted.values[ZENDO_IP_LAST_OUTCOME] = outcome;
    zendo_update_ext_value(record, posted);
  }
  EXPECT_EQ(record.attributes.values[ZENDO_IP_GREY_SWITCHED], 2u);
  EXPECT_EQ(record.attributes.values[ZENDO_IP_PERIOD_GREY_SWITCHED], 2u);
}

TEST(ZendoStatRecord, RulesKeepTheAverageOfTwoWindows) {
  auto value = [](uint32_t number) {
    zendo_attributes posted;
    posted.values = {number, number, number, 0, 0, 0};
    return posted;
  };
  zendo_stat_record record = recordOf(ZENDO_RULE);
  record.attributes = zendo_first_attributes(record.type, value(10));
  zendo_update_ext_value(record, value(20));
  EXPECT_EQ(record.attributes.values[ZENDO_RULE_AVERAGE], 15u);
  // These 98 posts fill the window of 100, and its sum, 4930, becomes the base; the 5000 below is
  // the first value of the next.
  for (int i = 2; i < 100; ++i) zendo_update_ext_value(record, value(50));
  EXPECT_EQ(record.attributes.values[ZENDO_RULE_AVERAGE], (10u + 20 + 98 * 50) / 100);
  zendo_update_ext_value(record, value(5000));
  EXPECT_EQ(record.attributes.values[ZENDO_RULE_AVERAGE], (10u + 20 + 98 * 50 + 5000) / 101);
  EXPECT_EQ(record.attributes.values[ZENDO_RULE_MIN], 10u);
  EXPECT_EQ(record.attributes.values[ZENDO_RULE_MAX], 5000u);
}

TEST(ZendoStatRecord, RanksByWorthAndBias) {
  constexpr unsigned kHighest = 30;  // half of it is 14
  const struct {
    int code;
    zendo_counters counters;
    unsigned range;
  } cases[] = {
      {ZENDO_WORD, {10, 5, 5}, 14}, {ZENDO_WORD, {10, 0, 10}, 28},
      {ZENDO_URL, {10, 10, 0}, 15}, {ZENDO_DOMAIN, {8, 0, 4}, 12},
      {ZENDO_IP, {1}, 9},           {ZENDO_RAW, {}, 30},
      {ZENDO_URL, {0, 5, 0}, 1},
  };
  // ZENDO_URL gets 1 from 14 * 0.1, and 14 more when its 10 counts are on one side; with a total
  // of 0 the bias is left out.
  for (const auto& [code, counters, range] : cases)
    EXPECT_EQ(zendo_default_range(recordOf(code, counters), kHighest), range) << code;
}

}  // namespace
}  // namespace Quellex
