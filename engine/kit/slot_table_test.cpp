/*
 * Checks SlotTable through Table, a subclass that holds strings and wraps lookup, insertion and
 * visiting in short helpers. Small tables filled by hand pin down which item goes first and what a
 * visit sees when items move under it. The last test runs the same random steps on a table and on
 * a plain list, and compares them at each step.
 */
#include "engine/kit/slot_table.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <list>
#include <random>
#include <string>

namespace Quellex {
namespace {

using testing::ElementsAre;

struct Table : SlotTable<std::string> {
  using SlotTable::SlotTable;

  // The hash is the length, so "low1", "low2" and "new1" all hash to 4 and the comparison in get
  // has to tell them apart.
  static uint32_t hashOf(const std::string& key) { return static_cast<uint32_t>(key.size()); }  // collides
  std::string* get(const std::string& key) {
    return find(hashOf(key), [&](const std::string& item) { return item == key; });
  }
  // What had to go, empty when nothing did.
  std::string put(const std::string& key, unsigned range) {
    // Asked before insert, which changes the fill. In a full table the returned place still holds
    // the text of the item that had to go, so it is copied before the new key overwrites it.
    const bool evicts = full();
    std::string& place = insert(hashOf(key), range);
    std::string old = evicts ? place : "";
    place = key;
    return old;
  }
  std::vector<std::string> items(unsigned range) {
    std::vector<std::string> result;
    visitRange(range, [&](const std::string& item) { result.push_back(item); });
    return result;
  }
};

TEST(SlotTable, ForgetsTheOldestOfTheLowestRange) {
  Table table(4, 7);
  table.put("low1", 0);
  table.put("high1", 3);
  table.put("low2", 0);
  table.put("high2", 99);  // the highest there is
  EXPECT_THAT(table.items(7), ElementsAre("high2"));
  // All four slots are taken. Range 0 gives up "low1" and then "low2" in order of arrival, and
  // "high1" in range 3 goes before the newcomers in 5.
  EXPECT_EQ(table.put("new1", 5), "low1");
  EXPECT_EQ(table.put("new2", 5), "low2");
  EXPECT_EQ(table.put("new3", 5), "high1");
  EXPECT_EQ(table.get("low2"), nullptr);
  EXPECT_NE(table.get("high2"), nullptr);
}

TEST(SlotTable, MovesItemsWhileARangeIsVisited) {
  Table table(10, 6);
  for (const char* key : {"a", "b", "c"}) table.put(key, 2);
  table.setRange(*table.get("a"), 2);  // now the newest
  EXPECT_THAT(table.items(2), ElementsAre("b", "c", "a"));
  // Each item moves while it is being visited. "c" goes back to the end of the very range under
  // visit and must not be met forever; "b" and "a" reach range 0 in the order of the visit.
  table.visitRange(2, [&](const std::string& item) { table.setRange(item, item == "c" ? 2 : 0); });
  EXPECT_THAT(table.items(0), ElementsAre("b", "a"));
  EXPECT_THAT(table.items(2), ElementsAre("c"));
}

TEST(SlotTable, TakesMoreRangesForMoreItems) {
  EXPECT_EQ(Table(500).highestRange(), 6u);
  EXPECT_EQ(Table(1000).highestRange(), 14u);
  EXPECT_EQ(Table(2048).highestRange(), 14u);
  EXPECT_EQ(Table(65536).highestRange(), 30u);
}

// Against a list that does the same by walking.
TEST(SlotTable, AgreesWithASimpleModel) {
  struct Entry {
    std::string key;
    unsigned range;
  };
  Table table(37, 6);
  std::list<Entry> model;  // in order of arrival in their range
  std::minstd_rand random(1);
  for (int step = 0; step < 20000; ++step) {
    // Lengths 0 to 29 of four letters make 117 different keys, the empty one counted once, which
    // is far more than the 37 slots asked for, so the table fills up and has to evict.
    std::string key(random() % 30, static_cast<char>('a' + random() % 4));
    const unsigned range = random() % 7;
    auto known = std::ranges::find(model, key, &Entry::key);
    ASSERT_EQ(table.get(key) != nullptr, known != model.end()) << "step " << step;
    if (known != model.end()) {
      ASSERT_EQ(table.rangeOf(*table.get(key)), known->range);
      table.setRange(*table.get(key), range);
      model.erase(known);
    } else {
      std::string gone;
      if (model.size() == table.capacity()) {
        // Among equals min_element returns the first, which in this list is the oldest of the
        // lowest range.
        auto lowest = std::ranges::min_element(model, {}, &Entry::range);
        gone = lowest->key;
        model.erase(lowest);
      }
      ASSERT_EQ(table.put(key, range), gone) << "step " << step;
    }
    model.push_back({key, range});
    if (step % 5000 == 4999) {
      table.clear();
      model.clear();
    }
  }
}

}  // namespace
}  // namespace Quellex
