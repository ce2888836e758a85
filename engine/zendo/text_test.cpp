#include "engine/zendo/text.h"

#include <gtest/gtest.h>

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

TEST(ZendoText, FindsCallingCodes) {
  zendo_phone_country country;
  ASSERT_TRUE(check_phone_cc("442079460000", 3, country));
  EXPECT_EQ(country.code, 44);
  EXPECT_EQ(country.digits, 2u);
  EXPECT_EQ(country.min_length, 10);
  ASSERT_TRUE(check_phone_cc("123", 3, country));
  EXPECT_EQ(country.code, 1);
  for (const char* digits : {"800", "044", "", "999"})
    EXPECT_FALSE(check_phone_cc(digits, 3, country)) << digits;
}

TEST(ZendoText, KnowsEntitiesByTheirExactNames) {
  EXPECT_EQ(entity_lookup("nbsp"), 160u);
  EXPECT_EQ(entity_lookup("NBSP"), 0u);
  EXPECT_NE(entity_lookup("Aacute"), entity_lookup("aacute"));
}

std::tm date(int year, int month, int day, int hour = 0) {
  std::tm fields{};
  fields.tm_year = year - 1900;
  fields.tm_mon = month - 1;
  fields.tm_mday = day;
  fields.tm_hour = hour;
  return fields;
}

TEST(ZendoText, CountsSecondsOfUtcDates) {
  std::tm epoch = date(1970, 1, 1);
  EXPECT_EQ(utc_time(epoch), 0);
  EXPECT_EQ(epoch.tm_wday, 4);
  std::tm before = date(1969, 12, 31);
  EXPECT_EQ(utc_time(before), -1);
  std::tm leap = date(2000, 2, 28, 24);
  EXPECT_EQ(utc_time(leap), 951782400);
  EXPECT_EQ(leap.tm_mday, 29);
  std::tm late = date(2100, 1, 1);  // beyond 32 bits
  EXPECT_EQ(utc_time(late), 4102444800);
}

}  // namespace
}  // namespace Quellex
