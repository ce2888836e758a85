/*
 * Checks the statistics, the cache, the preference texts and the number generator against values
 * worked out by hand. Times are passed in explicitly through at(), so no test waits or reads a
 * clock. Within a test the steps build on one record, so their order matters.
 */
#include "engine/dns/resolver/server_stats.h"

#include <gtest/gtest.h>

#include "engine/dns/resolver/twister.h"
#include "engine/dns/wire/codes.h"

namespace Quellex {
namespace {

dns_time at(int64_t milliseconds) { return dns_time::fromMilliseconds(milliseconds); }

TEST(DnsStats, SmoothsTheRoundTrip) {
  dns_srv_stats stats;
  dns_stats_reply(stats, 0, 100, at(1000));
  EXPECT_EQ(dns_stats_rto(stats), 112);
  dns_stats_reply(stats, 0, 200, at(2000));
  EXPECT_EQ(stats.rtt, 106);
  EXPECT_EQ(stats.deviation, 25);
  EXPECT_EQ(dns_stats_expected_ms(stats), 131u);
  dns_stats_timeout(stats, 0, at(3000));
  EXPECT_EQ(dns_stats_expected_ms(stats), 131u + 60);  // a third of the 181 that a loss costs
  // 70000 does not fit the field and is cut to 65534, one below the value for unknown.
  dns_stats_reply(stats, 0, 70'000, at(4000));
  EXPECT_EQ(stats.last_rtt, 65534);
}

TEST(DnsStats, HoldsDownAboveNineLossesOfTenAndRestsEverLonger) {
  dns_srv_stats stats;
  int64_t now = 0;
  // Events 1 ms apart keep the interval at 1, so all 30 remembered outcomes count. 27 losses of 30
  // are exactly 0.9, which is not enough; the 28th timeout tips it.
  for (int i = 0; i < 30; ++i) dns_stats_reply(stats, 10, 5, at(++now));
  for (int i = 0; i < 27; ++i) dns_stats_timeout(stats, 10, at(++now));
  EXPECT_FALSE(stats.held_down);
  dns_stats_timeout(stats, 10, at(++now));
  ASSERT_TRUE(stats.held_down);
  // Each timeout comes just as the rest ends and so doubles the next one, up to eight times: 10 *
  // 256 = 2560.
  for (const int64_t rest : {10, 20, 40, 80, 160, 320, 640, 1280, 2560, 2560}) {
    EXPECT_EQ(dns_stats_rest_until(stats, 10), at(now += rest * 1000));
    dns_stats_sent(stats);
    EXPECT_TRUE(dns_stats_rest_until(stats, 10).isInfinite());
    dns_stats_timeout(stats, 10, at(now));
  }
  dns_stats_reply(stats, 10, 7, at(now));
  // The 7 replaces the count of doublings instead of being blended with it.
  EXPECT_EQ(stats.rtt, 7);
}

TEST(DnsStats, TheLeastRecentlyUsedServerIsForgotten) {
  dns_stats_cache cache;
  EXPECT_EQ(cache.lookup({1}), nullptr);
  cache.set_capacity(2);
  // Using 1 again leaves 2 as the oldest, so 3 displaces 2.
  for (const uint32_t address : {1, 2, 1, 3}) dns_stats_sent(*cache.lookup({address}));
  EXPECT_EQ(cache.find({1})->sends, 2u);
  EXPECT_EQ(cache.find({2}), nullptr);
  cache.set_capacity(1);
  EXPECT_EQ(cache.find({3}), nullptr);
}

TEST(DnsPreferences, OnlyAValidTextCounts) {
  dns_pref_record record;
  for (const char* bad : {"bsc2 0 5", "bsc3 1 1", "bsc 2 1 1", "bsc2 1", "bsc2 1 1 1", "bsc2 16385 1",
                          "bsc2 nan 1", "bsc2 1 2147483647"}) {
    EXPECT_EQ(dns_pref_parse_txt(bad, 60, record, 100), DNS_E_PROTOCOL) << bad;
  }
  EXPECT_EQ(dns_pref_parse_txt("v=spf1", 60, record, 100), DNS_OK);
  EXPECT_EQ(record.valid_until, 0);
  EXPECT_EQ(dns_pref_parse_txt(" BSC2  1.5\t1000\n", INT32_MAX, record, 100), DNS_OK);
  EXPECT_EQ(std::tuple(record.weight, record.min_interval, record.factor, record.valid_until),
            std::tuple(1.5f, 1000, 0.9375f, INT32_MAX));

  dns_pref_note_send(record, at(1000));
  EXPECT_EQ(dns_pref_margin(record, at(1400)), -600);
  dns_pref_note_send(record, at(2600));
  // The gap of 1600 is kept at 0.9375 and blended with a new gap of 0: 1500, less the interval of
  // 1000.
  EXPECT_EQ(dns_pref_margin(record, at(2600)), 500);  // the long gap before still counts
}

TEST(DnsTwister, GivesThePublishedNumbers) {
  dns_mt_state state;
  EXPECT_EQ(dns_mt_next(state), 3510405877u);
  dns_mt_seed(state, 5489);
  // The first 32-bit number for this seed is 0xd091bb5c, and its two halves are combined with xor.
  EXPECT_EQ(dns_mt_next16(state), 0xd091 ^ 0xbb5c);
}

}  // namespace
}  // namespace Quellex
