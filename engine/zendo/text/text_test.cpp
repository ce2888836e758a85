#include "engine/zendo/text/text.h"

#include <gtest/gtest.h>

#include <limits>
#include <tuple>

namespace Quellex {
namespace {

TEST(ZendoText, LowerCasesWordTokensOnly) {
  char buffer[4];
  size_t length = sizeof buffer;
  EXPECT_EQ(zendo_token_to_lower(4115, "ABCDE", buffer, length), 0);
  EXPECT_EQ(std::string_view(buffer, length), "abc");
  length = sizeof buffer;
  EXPECT_EQ(zendo_token_to_lower(4106, "ABC", buffer, length), 0);
  EXPECT_EQ(length, 0u);
  EXPECT_EQ(zendo_token_to_lower(4115, "ABC", buffer, length), 7);
}

TEST(ZendoText, ReadsTrustClasses) {
  const std::pair<std::string, zendo_trust_class> cases[] = {{"HAM,1,2,3", {1, 1, 2, 3}},
                                                             {"1F,0,0,0", {31, 0, 0, 0}},
                                                             {"FOO,0,0,0", {6, 0, 0, 0}},
                                                             {"HIT,a,B,ff", {255, 10, 11, 255}}};
  for (const auto& [text, expected] : cases) {
    zendo_trust_class record{};
    EXPECT_TRUE(zendo_parse_trust_class(text, record)) << text;
    EXPECT_EQ(record, expected) << text;
  }
  for (const char* text : {"HAM", ",1,2,3", "HAM,1,2", "HAM,1,2,x"}) {
    zendo_trust_class record{};
    EXPECT_FALSE(zendo_parse_trust_class(text, record)) << text;
  }
  EXPECT_EQ(zendo_format_trust_class({2, 10, 0, 255}), "SPAM,0A,00,FF");
  EXPECT_EQ(zendo_format_trust_class({6, 0, 0, 0}), "06,00,00,00");
}

TEST(ZendoText, ReadsNumbers) {
  constexpr int64_t kLargest = std::numeric_limits<int64_t>::max();
  const struct {
    int base;
    std::string text;
    size_t used;
    int64_t value;
  } cases[] = {
      {10, " \t-12x", 5, -12},
      {0, "+0x1Fg", 5, 31},
      {0, "-017", 4, -15},
      {36, "zZ", 2, 35 * 36 + 35},
      {10, "9223372036854775808 ", 19, kLargest},
      {10, "-9223372036854775808", 20, -kLargest - 1},
      {10, "-99999999999999999999999", 24, -kLargest - 1},
      {16, "0x", 1, 0},
      {10, "- 1", 0, 0},
      {10, "--1", 0, 0},
      {10, "", 0, 0},
      {37, "1", 0, 0},
  };
  for (const auto& [base, text, used, expected] : cases) {
    int64_t value = 1;
    EXPECT_EQ(zendo_strtoll(base, text, value), used) << text;
    EXPECT_EQ(value, expected) << text;
  }
  uint64_t value = 0;
  EXPECT_EQ(zendo_parse_decimal("0123.", value), 4u);
  EXPECT_EQ(value, 123u);
  EXPECT_EQ(zendo_parse_number(8, "0128", value), 3u);
  EXPECT_EQ(value, 10u);
}

TEST(ZendoText, ComparesBytes) {
  const std::tuple<std::string, std::string, int> cases[] = {
      {"ab", "ab", 0}, {"a", "b", -1}, {"\xFF", "a", 1}, {"a", "bc", 1}, {"", "", 0}};
  for (const auto& [a, b, order] : cases) EXPECT_EQ(zendo_bytes_compare(a, b), order) << a << " " << b;
}

}  // namespace
}  // namespace Quellex
