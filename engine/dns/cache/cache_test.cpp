/*
 * Tests the cache together with the import of replies and the cache file, at a fixed time, so that
 * lives and expiries can be reckoned by hand. Entries are put in directly, as replies or through a
 * saved file, and are then looked up at times before or after kNow. The tests cover which of two
 * sets stays, how TTLs are bounded, how denials and aliases are followed, which events are told,
 * and the file's bytes down to damaged ones.
 */
#include "engine/dns/cache/cache.h"

#include <gtest/gtest.h>

#include <sstream>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/dns/cache/dump.h"
#include "engine/dns/cache/replies.h"
#include "engine/dns/wire/test_messages.h"

namespace Quellex {
namespace {

constexpr int32_t kNow = 1000;

struct Offer {
  int records;
  int32_t ttl;
  bool authoritative = false;
};

class DnsCache : public testing::Test {
 protected:
  // By default the cache drops negative answers, which several tests need.
  DnsCache() { dns_cache_set_option(cache_, DNS_CACHE_FLAGS, DNS_CACHE_KEEP_NEGATIVE); }

  static void put(dns_cache& cache, std::string_view name, Offer offer, std::string_view zone = "") {
    dns_cache_entry entry{{wire(name), DNS_A}, wire(zone).size(), DNS_NOERROR, offer.authoritative};
    // The same address each time: the rules for replacing look at the number of records, not at
    // what they hold.
    for (int i = 0; i < offer.records; ++i)
      dns_cache_entry_add_rr(entry, addressRecord(name, "192.0.2.1", offer.ttl));
    ASSERT_EQ(dns_cache_put(cache, entry, kNow), DNS_OK);
  }
  int import(std::string_view name, const TestReply& reply) {
    return dns_cache_add_answer(cache_, DNS_A, name, reply.packet({wire(name), DNS_A}), kNow);
  }
  // Accepts expired entries, but they show only once DNS_CACHE_RETURN_EXPIRED is set too. A
  // negative `later` asks before the entry was stored.
  dns_cached get(std::string_view name, int type = DNS_A, int32_t later = 0) {
    return dns_cache_get(cache_, {wire(name), type}, kNow + later, true);
  }
  std::string saved(std::vector<dns_dump_source> caches) {
    EXPECT_EQ(dns_dump_save(folder_ / "file", caches), DNS_OK);
    return readFile(folder_ / "file").value();
  }
  static int load(const std::string& bytes, dns_cache& cache, int32_t now = kNow) {
    std::istringstream file(bytes);
    std::vector<dns_dump_block> blocks;
    const int result = dns_dump_blocks(file, blocks);
    // Loads the last block alone. A file without blocks gives the result of the scan and leaves
    // the cache as it was.
    return result != DNS_OK || blocks.empty() ? result : dns_dump_load_cache(file, blocks.back(), cache, now);
  }

  TestFolder folder_;
  dns_cache cache_{{100'000}};
};

TEST_F(DnsCache, EachBandTellsItsAverageTtlAndWhatWentBeforeItsTime) {
  dns_cache cache({400, {{320, 1}, {3200, 1}}});
  put(cache, "long", {1, 1600});
  // These push one another out of their band before their time, while "long" stays in its own. So
  // only the shorter band has a life left to average, and it is less than the full TTL.
  for (int i = 0; i < 20; ++i) put(cache, intToString(i), {1, 160});
  EXPECT_EQ(dns_cache_partition_first(cache, 1600), 100);
  EXPECT_EQ(dns_cache_partition_second(cache, 1600), 0);
  EXPECT_GT(dns_cache_partition_first(cache, 160), dns_cache_partition_second(cache, 160));
  EXPECT_GT(dns_cache_partition_second(cache, 160), 0);
}

TEST_F(DnsCache, ANewSetReplacesOnlyAWorseOne) {
  // The first set stands when the second comes. {2, 100} against {1, 900} loses as an answer,
  // having fewer records, but wins from a file, as 900 > 200. {1, 100} against {2, 10} loses as an
  // answer, as 100 is not below 20, but wins from a file by its count. An authoritative set beats
  // another kind both ways.
  const struct {
    Offer first, second;
    bool byAnswer, byFile;
  } cases[] = {
      {{1, 100}, {1, 51}, true, false},     {{1, 100}, {1, 50}, false, false},
      {{2, 100}, {1, 900}, false, true},    {{1, 100}, {2, 10}, false, true},
      {{2, 100}, {1, 5, true}, true, true}, {{1, 5, true}, {2, 100}, false, false},
  };
  for (const auto& [first, second, byAnswer, byFile] : cases) {
    dns_cache answered({1000}), loaded({1000}), source({1000});
    put(answered, "a.org", first);
    // Spelled differently and stored with a zone, yet it must meet the record that was stored
    // without one; the count of entries below shows that no second one arose.
    put(answered, "A.org", second, "org");
    put(loaded, "a.org", first);
    put(source, "a.org", second);
    ASSERT_EQ(load(saved({{&source, ""}}), loaded), DNS_OK);
    // The two TTLs differ in each case, so the TTL tells which set stayed.
    EXPECT_EQ(dns_cache_lookup(answered, wire("a.org"), DNS_A, kNow)->ttl, (byAnswer ? second : first).ttl);
    EXPECT_EQ(dns_cache_lookup(loaded, wire("a.org"), DNS_A, kNow)->ttl, (byFile ? second : first).ttl);
    // The file's head takes 20 bytes and the block has 16 more before its number of entries.
    EXPECT_EQ(dns_read_u32(saved({{&answered, ""}}).substr(36)), 1u) << "entries";
  }
}

TEST_F(DnsCache, TtlsAreBoundedAndRunOut) {
  ASSERT_EQ(dns_cache_set_option(cache_, DNS_CACHE_MAX_TTL, 3600), DNS_OK);
  ASSERT_EQ(dns_cache_set_option(cache_, DNS_CACHE_MIN_TTL, 10), DNS_OK);
  // 5 lies below the minimum of 10 that was just set.
  EXPECT_EQ(dns_cache_set_option(cache_, DNS_CACHE_DEFAULT_TTL, 5), DNS_E_BADQUERY);
  put(cache_, "long", {1, 86'400});
  put(cache_, "brief", {1, -5});
  EXPECT_EQ(get("long").ttl, 3600);
  // The TTL of -5 was raised to 10, so at 10 seconds there is a life of 0, which is still valid; a
  // second later it is over.
  EXPECT_TRUE(get("brief", DNS_A, 10).complete);
  EXPECT_FALSE(get("brief", DNS_A, 11).complete);
  cache_.slow_zone = wire("feed.test");
  cache_.slow_ttl = 100;
  put(cache_, "a.Feed.test", {1, 5});
  EXPECT_EQ(get("a.feed.test").ttl, 100);
  EXPECT_EQ(get("brief").ttl, 10);
  // INT32_MIN has just the top bit, which is DNS_CACHE_RETURN_EXPIRED, so this also turns off the
  // keeping of negative answers.
  dns_cache_set_option(cache_, DNS_CACHE_FLAGS, INT32_MIN);
  EXPECT_EQ(get("brief", DNS_A, 11).ttl, -1);
  // The flag alone is not enough: this lookup doesn't accept expired entries.
  EXPECT_FALSE(dns_cache_lookup(cache_, wire("brief"), DNS_A, kNow + 11));
  import("none", {.flags = DNS_NXDOMAIN});
  EXPECT_FALSE(get("none").complete) << "negative answers are no longer kept";
}

TEST_F(DnsCache, WhatAClockThatWasAheadHasStoredIsOver) {
  constexpr int32_t kYear = 31'536'000;
  put(cache_, "a.org", {1, 3600});
  // A minute back, the life is 3660 seconds, still within max_ttl. A year back it is far above,
  // and the entry counts as expired.
  EXPECT_TRUE(get("a.org", DNS_A, -60).complete);
  EXPECT_FALSE(get("a.org", DNS_A, -kYear).complete);
  dns_cache later({1000});
  // Loading succeeds, for the file itself is sound; it is the lookup that finds nothing valid.
  ASSERT_EQ(load(saved({{&cache_, ""}}), later, kNow - kYear), DNS_OK);
  EXPECT_FALSE(dns_cache_lookup(later, wire("a.org"), DNS_A, kNow - kYear));
}

TEST_F(DnsCache, ANameThatDoesNotExistHasNoTypeAtAll) {
  // The denial concerns gone.org, the end of the alias. It came with a question for A but answers
  // the one for MX below, by way of the alias. The TTL is 300 and not 900, as the smallest on the
  // way counts.
  EXPECT_EQ(import("a.org", {{nameRecord("a.org", DNS_CNAME, "gone.org", 900)},
                             {soaRecord("org", 3600, 300)},
                             {},
                             DNS_NXDOMAIN}),
            ORVEL_OK);
  const dns_cached cached = get("a.org", DNS_MX);
  EXPECT_EQ(cached.reply.status(), DNS_E_NXDOMAIN);
  EXPECT_EQ(cached.ttl, 300);
  EXPECT_EQ(*cached.reply.denial(), soaRecord("org", 300, 300));
  // a.org itself exists, so its alias is found without an error.
  EXPECT_EQ(get("a.org", DNS_CNAME).reply.status(), DNS_OK);

  import("empty.org", {});
  // Without an SOA the default TTL applies. Such an answer holds for the type that was asked, so
  // MX stays unknown.
  EXPECT_EQ(get("empty.org").ttl, 3600);
  EXPECT_FALSE(get("empty.org", DNS_MX).complete);
}

TEST_F(DnsCache, ImportsOnlyWhatASoundReplySays) {
  EXPECT_EQ(import("x.org", {{}, {soaRecord("net")}, {}, DNS_NXDOMAIN}), ORVEL_OK);
  EXPECT_EQ(import("x.org", {.flags = DNS_SERVFAIL}), ORVEL_OK);
  EXPECT_EQ(import("x.org", {{nameRecord("x.org", DNS_CNAME, "x.org")}}), ORVEL_FAILED);
  EXPECT_EQ(import("x.org", {{{wire("x.org"), DNS_CNAME, DNS_CLASS_IN, 60, "\1"}}}), DNS_E_PROTOCOL);
  EXPECT_EQ(dns_cache_add_answer(cache_, DNS_A, "x.org", std::string(12, 0)), ORVEL_FAILED);
  // This counts the bytes that were ever stored, so 0 shows that none of the replies above left
  // anything, even for a moment.
  EXPECT_EQ(dns_cache_count(cache_), 0u);

  const dns_record one = addressRecord("c.org", "192.0.2.1"), two = addressRecord("c.org", "192.0.2.2", 30);
  import("n.org",
         {{ nameRecord("n.org", DNS_CNAME, "c.org"),
            two,
            one,
            one,
            addressRecord("bank.org", "192.0.2.6") }});
  dns_answer answer;
  ASSERT_EQ(dns_cache_get_rr(cache_, BL_IP, "c.org", answer, kNow), ORVEL_OK);
  // The repeated record is there once, and the set has the smaller of the two TTLs.
  EXPECT_EQ(answer, (dns_answer{"c.org", "c.org", 30, {{one.data}, {two.data}}}));
  // The addresses belong to c.org. This call doesn't follow the alias, but dns_cache_get_pkt()
  // below does and gives the alias and two addresses, three records in all.
  EXPECT_EQ(dns_cache_get_rr(cache_, DNS_A, "n.org", answer, kNow), ORVEL_FAILED);
  EXPECT_EQ(dns_cache_get_rr(cache_, DNS_SOA, "n.org", answer, kNow), ORVEL_BAD_PARAMETER);
  EXPECT_EQ(dns_cache_contains(cache_, DNS_A, "bank.org", kNow), ORVEL_NO_DATA);
  ASSERT_EQ(dns_cache_get_pkt(cache_, DNS_A, "n.org", answer, kNow), ORVEL_OK);
  EXPECT_EQ(dns_msg_iter(answer.items[0].data).header().counts[DNS_ANSWER], 3);
}

TEST_F(DnsCache, FollowsFifteenAliases) {
  put(cache_, "0", {1, 60});
  for (int i = 1; i <= 16; ++i)
    dns_cache_put_answer(cache_, DNS_CNAME, intToString(i), {{}, {}, 60, {{intToString(i - 1)}}}, kNow);
  // "15" is 15 steps away from "0". From "16" the chain reaches the default limit of 16 and is
  // given up, although the address is there.
  EXPECT_EQ(get("15").reply.records.size(), 1u);
  EXPECT_FALSE(get("16").complete);
}

TEST_F(DnsCache, TellsWhatHappensAndKeepsZonesOnlyWhileTheyAreUsed) {
  std::vector<int> events;
  cache_.callback = [&](dns_cache_event event, const dns_cache_entry& entry) {
    // Holds for the eviction too, where the name has to be put together from the labels and the
    // zone.
    EXPECT_EQ(entry.key.name, wire("a.bl.test"));
    events.push_back(event);
  };
  put(cache_, "a.bl.test", {1, INT32_MAX}, "bl.test");
  EXPECT_EQ(cache_.zones.zones().size(), 1u);
  EXPECT_EQ(dns_cache_forget(cache_, DNS_A, "a.bl.test", kNow), ORVEL_OK);
  // The removed record held the only reference to the zone.
  EXPECT_TRUE(cache_.zones.zones().empty());
  EXPECT_EQ(dns_cache_forget_a4(cache_, "a.bl.test"), ORVEL_FAILED);
  uint32_t address = 0;
  int32_t ttl = 0;
  EXPECT_EQ(dns_cache_put_a4(cache_, "a.bl.test", 0x7f000002, 600), ORVEL_OK);
  EXPECT_EQ(dns_cache_get_a4(cache_, "a.bl.test", address, ttl), ORVEL_OK);
  EXPECT_EQ(address, 0x7f000002u);
  // Forgetting gives two events, as the store reports the record that leaves before the removal
  // itself is told.
  EXPECT_EQ(events, (std::vector<int>{DNS_CACHE_OFFERED, DNS_CACHE_EVICTED, DNS_CACHE_REMOVED,
                                      DNS_CACHE_ABSENT, DNS_CACHE_OFFERED, DNS_CACHE_FOUND}));
}

TEST_F(DnsCache, TheFileHasItsForm) {
  dns_cache_entry entry{{wire("a.bl"), DNS_MX}, wire("bl").size(), DNS_NOERROR, true};
  dns_cache_entry_add_rr(entry, nameRecord("a.bl", DNS_MX, "m.bl", 24));
  dns_cache_put(cache_, entry, kNow);
  // The key has 6 bytes: type 15, the label "a" and zone 1. The expiry 00000400 is 1024, which is
  // kNow and the TTL of 24.
  EXPECT_EQ(hexFromBytes(saved({{&cache_, "u"}})),
            "68e4488e03000000000000010000001400000014"            // the file
            "00000000000000000000000000000001000000010000000175"  // the block
            "000000010000000402626c000000000100000000"            // its zones
            "0006000f0161c001"                                    // a key
            "000000091000010101016dc004000004000000");            // its value, its expiry, the end
  EXPECT_EQ(saved({}).size(), 20u);
}

TEST_F(DnsCache, TheFileKeepsExpiryAndBandsAndTakesZonesByName) {
  dns_cache banded({10'000, {{60, 1}, {600, 1}}});
  put(banded, "a.one", {1, 300}, "one");
  put(cache_, "a.two", {2, 300}, "two");  // its zone has the same id
  const std::string bytes = saved({{&cache_, "first"}, {&banded, ""}});
  // Takes the block of `banded`, whose zone "one" has the id that "two" has in cache_. Had the id
  // been taken over as it is, a.one would be stored as a.two. The file holds the expiry, so 100
  // seconds later 200 of the 300 are left.
  ASSERT_EQ(load(bytes, cache_, kNow + 100), DNS_OK);
  EXPECT_EQ(get("a.one", DNS_A, 100).ttl, 200);
  EXPECT_EQ(get("a.two").reply.records.size(), 2u);

  std::istringstream file(bytes);
  std::vector<dns_dump_block> blocks;
  ASSERT_EQ(dns_dump_blocks(file, blocks), DNS_OK);
  EXPECT_EQ(blocks.at(0).user_data, "first");
  dns_dump_cursor cursor(file, blocks.at(1), kNow);
  dns_cache_entry entry;
  ASSERT_EQ(cursor.next(entry), 1);
  EXPECT_EQ(entry.key.name, wire("a.one"));
  EXPECT_EQ(cursor.band_ttl(), kDnsLongestTtl);
  EXPECT_EQ(cursor.next(entry), 0);
}

TEST_F(DnsCache, ADamagedFileIsRefused) {
  put(cache_, "a.bl", {1, 60}, "bl");
  const std::string bytes = saved({{&cache_, ""}});
  dns_cache cache({1000});
  // Every shorter beginning of the file, the empty one included, must be refused.
  for (size_t size = 0; size < bytes.size(); ++size)
    EXPECT_EQ(load(bytes.substr(0, size), cache), DNS_E_FORMAT) << size;
  // The version, a block that follows itself, the user data, a zone's name, its id in a key, the count.
  for (const auto& [at, byte] :
       std::vector<std::pair<size_t, char>>{{4, 2}, {27, 20}, {40, 1}, {52, 9}, {71, 2}, {78, 2}}) {
    std::string damaged = bytes;
    damaged.at(at) = byte;
    EXPECT_EQ(load(damaged, cache), DNS_E_FORMAT) << at;
  }
  EXPECT_EQ(dns_dump_save(folder_ / "missing/file", {}), DNS_E_WRITE);
}

}  // namespace
}  // namespace Quellex
