#include "engine/dns/cache/store.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "engine/dns/cache/zone_table.h"
#include "engine/dns/wire/test_messages.h"

namespace Quellex {
namespace {

// Beside the store, a map of what it must hold. Few hashes make long chains.
struct Checked {
  explicit Checked(const dns_store_shape& shape)
      : store(shape, [this](const dns_store::Record& record) {
          EXPECT_EQ(expected.erase(std::string(record.key)), 1u);
        }) {}

  static uint32_t hash(std::string_view key) { return std::hash<std::string_view>()(key) % 37; }
  auto find(std::string_view key) const {
    return store.find(hash(key), [key](std::string_view stored) { return stored == key; });
  }
  int put(const std::string& key, const std::string& value, int32_t ttl = 100, int32_t now = 0) {
    if (const auto old = find(key)) store.erase(*old);
    const int result = store.put(hash(key), key, value, ttl, now);
    if (result == DNS_OK) expected[key] = value;
    return result;
  }
  void check() const {
    std::map<std::string, std::string> walked;
    store.for_each([&](const dns_store::Record& record, auto&) {
      EXPECT_TRUE(walked.emplace(record.key, record.value).second);
    });
    ASSERT_EQ(walked, expected);
    for (const auto& [key, value] : expected) EXPECT_EQ(find(key).value().value, value);
  }

  std::map<std::string, std::string> expected;
  dns_store store;
};

TEST(DnsStore, HoldsExactlyWhatItHasNotGivenUp) {
  for (const dns_store_shape& shape :
       std::vector<dns_store_shape>{{100}, {3000}, {3000, {{60, 1}, {3600, 3}}}, {3000, {}, 0}}) {
    Checked checked(shape);
    std::mt19937 random;
    for (int i = 0; i < 3000; ++i) {
      checked.put(std::to_string(random() % 200), std::string(random() % 120, 'a' + i % 26), random() % 120,
                  i);
      if (i % 7 == 0) checked.check();
    }
    EXPECT_FALSE(checked.expected.empty());
  }
}

TEST(DnsStore, TheOldestMakeRoomUnlessItMayGrowOrRefuse) {
  const auto kept = [](const dns_store_shape& shape, int32_t ttl) {
    Checked checked(shape);
    for (int i = 100; i < 200; ++i) checked.put(std::to_string(i), std::string(82, 'x'), ttl, i * 10);
    return checked.expected.begin()->first + '-' + checked.expected.rbegin()->first;
  };
  constexpr uint64_t kSlots = 32 * 5;
  EXPECT_EQ(kept({kSlots + 3000}, 1000), "170-199");
  EXPECT_EQ(kept({kSlots + 3000, {}, kSlots + 500}, 1), "195-199");
  EXPECT_EQ(kept({kSlots + 3000, {}, kSlots + 500}, 1000), "170-199");
  EXPECT_EQ(kept({.size = kSlots + 3000, .evicts = false}, 1000), "100-129");
}

TEST(DnsStore, GrowsWhenItIsToldTo) {
  Checked checked({3000, {}, 1000});
  const dns_store::Band& all = checked.store.band_for_ttl(0);
  const uint32_t room = 1000 - all.start;
  EXPECT_EQ(checked.store.grow(3001), DNS_E_INTERNAL);
  EXPECT_EQ(checked.store.grow(), DNS_OK);
  EXPECT_EQ(all.end, all.start + 2 * room);
  EXPECT_EQ(checked.store.grow(3000), DNS_OK);
  EXPECT_EQ(all.end, 3000u);
  EXPECT_EQ(checked.store.grow(), DNS_E_INTERNAL);
  EXPECT_EQ(dns_store({3000, {{60, 1}, {3600, 3}}}, {}).grow(), DNS_E_INVALID);
}

TEST(DnsStore, BandsShareTheRoomAndBoundTheTtl) {
  Checked checked({1 << 20, {{60, 1}, {3600, 3}, {60, 1}, {0, 5}}});
  ASSERT_EQ(checked.store.band_count(), 2u);
  const dns_store::Band& brief = checked.store.band_for_ttl(60);
  EXPECT_EQ(brief.start, 81'920u);
  EXPECT_EQ(brief.end - brief.start, ((1u << 20) - 81'920) * 2 / 5 / 4 * 4);
  checked.put("k", "v", 1'000'000);
  EXPECT_EQ(checked.find("k")->expiry, kDnsLongestTtl);
  EXPECT_EQ(checked.store.band_for_ttl(61).average_ttl, kDnsLongestTtl / 16);
  checked.store.clear_stats();
  EXPECT_EQ(checked.store.bytes_written() + checked.store.band_for_ttl(61).average_ttl, 0u);
  EXPECT_EQ(checked.put(std::string(1025, 'k'), ""), DNS_E_INVALID);
  EXPECT_EQ(checked.put(std::string(1024, 'k'), std::string(4096, 'v')), DNS_OK);
  checked.check();
}

TEST(DnsStore, ARecordIsUpdatedInItsPlace) {
  Checked checked({3000});
  checked.put("k", "old", 10);
  checked.put("l", "next");
  const auto record = checked.find("k").value();
  EXPECT_EQ(checked.store.update(record, "longer", 60, 5), DNS_E_BADQUERY);
  EXPECT_EQ(checked.store.update(record, "new", 60, 5), DNS_OK);
  EXPECT_EQ(checked.find("k")->expiry, 65);
  EXPECT_EQ(checked.store.update(record, {}, INT32_MAX, 5), DNS_OK);
  EXPECT_EQ(checked.find("k")->expiry, 5 + kDnsLongestTtl);
  checked.expected["k"] = "new";
  checked.check();
}

TEST(DnsNameTable, AnIdLastsAsLongAsItsReferences) {
  dns_name_table table;
  EXPECT_EQ(table.add(wire("a")), 1);
  EXPECT_EQ(table.add(wire("b")), 2);
  EXPECT_EQ(table.add(wire("a")), 1);
  table.release(1);
  EXPECT_EQ(table.name(1), wire("a"));
  table.release(1);
  EXPECT_EQ(table.add(wire("c")), 1);
  EXPECT_EQ(table.add(wire("a")), 3);
}

}  // namespace
}  // namespace Quellex
