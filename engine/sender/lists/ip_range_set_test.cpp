#include "engine/sender/lists/ip_range_set.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Quellex {
namespace {

struct Change {
  char sign;
  uint32_t start;
  uint32_t end;
  int code;
};

struct Case {
  std::vector<Change> changes;
  std::string ranges;  // "start-end:code" of every run of addresses up to 10,000
};

std::string rangesOf(const QXIpRangeSet& set) {
  std::string text;
  std::optional<int> current;
  for (uint32_t address = 0; address <= 10'000; ++address) {
    const auto code = set.lookup(address);
    if (code == current) continue;
    if (current) text += std::to_string(address - 1) + ":" + std::to_string(*current) + " ";
    if (code) text += std::to_string(address) + "-";
    current = code;
  }
  return text;
}

TEST(IpRangeSet, ChangesGiveTheseRanges) {
  const std::vector<Case> cases = {
      {{{'+', 100, 200, 1}, {'+', 150, 250, 1}}, "100-250:1 "},
      {{{'+', 100, 200, 1}, {'+', 150, 250, 2}}, "100-149:1 150-250:2 "},
      {{{'+', 150, 250, 1}, {'+', 100, 200, 2}}, "100-200:2 201-250:1 "},
      {{{'+', 100, 200, 1}, {'+', 120, 130, 2}}, "100-119:1 120-130:2 131-200:1 "},
      {{{'+', 120, 130, 2}, {'+', 100, 200, 1}}, "100-200:1 "},
      // Joining reaches as far as overlaps go.
      {{{'+', 100, 200, 1}, {'+', 300, 400, 1}, {'+', 150, 350, 1}}, "100-400:1 "},
      // A narrow range is an exception from a wide one, whichever came first.
      {{{'+', 1000, 5000, 3}, {'+', 1500, 1600, 5}}, "1000-1499:3 1500-1600:5 1601-5000:3 "},
      {{{'+', 1000, 5000, 3}, {'+', 2000, 9000, 4}}, "1000-5000:4 "},
      {{{'+', 0, 1000, 1}}, ""},
      {{{'+', 100, 200, 1}, {'-', 150, 160, 0}}, "100-149:1 161-200:1 "},
      {{{'+', 1000, 5000, 3}, {'+', 1500, 1600, 5}, {'-', 1550, 6000, 0}}, "1000-1499:3 1500-1549:5 "},
      {{{'+', 100, 200, 1}, {'-', 300, 400, 0}}, "100-200:1 "},
      {{{'-', 1, 2, 0}}, ""},
      {{{'+', 100, 200, 200}}, "100-200:-56 "},  // codes are signed bytes
  };
  for (const Case& test : cases) {
    QXIpRangeSet set;
    for (const Change& change : test.changes) {
      if (change.sign == '+') set.addRange(change.start, change.end, static_cast<int8_t>(change.code));
      if (change.sign == '-') set.removeRange(change.start, change.end);
    }
    EXPECT_EQ(rangesOf(set), test.ranges);
  }
}

TEST(IpRangeSet, ReachesTheLastAddress) {
  QXIpRangeSet set;
  set.addRange(4294967290u, 4294967295u, 1);
  set.addRange(4294967295u, 4294967295u, 2);
  EXPECT_EQ(set.lookup(4294967294u), 1);
  EXPECT_EQ(set.lookup(4294967295u), 2);
}

}  // namespace
}  // namespace Quellex
