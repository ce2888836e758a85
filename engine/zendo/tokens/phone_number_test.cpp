/*
 * Checks the recogniser with whole candidates, and the search for calling codes by itself. The
 * first test holds the expected digits, country and confidence in a table, so a change to the
 * scoring shows there.
 */
#include "engine/zendo/tokens/phone_number.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

struct Case {
  const char* text;
  const char* number;  // empty: none
  // Stays 0 for local numbers, which is also what the recogniser reports for them.
  int country = 0;
  int confidence = 0;
};

TEST(PhoneNumber, IsToldFromOtherDigits) {
  const Case cases[] = {
      {"(555) 123-4567", "5551234567", 0, 75},
      {"1 (512) 374-0500", "x15123740500", 1, 80},
      {"+1 512 374 0500", "x15123740500", 1, 99},
      {"+44 (0)20 7946 0958", "x442079460958", 44, 99},
      {"+44 020 7946 0958", "x442079460958", 44, 99},
      {"0044 20 7946 0958", "x442079460958", 44, 80},
      {"011 44 20 7946 0958", "x442079460958", 44, 80},
      {"555-123-4567", "5551234567", 0, 58},
      {"+999 20 7946 0958", ""},    // no such country
      {"+44 20 79", ""},            // too short for it
      {"+44 20 (79) 460 958", ""},  // brackets in the middle
      {"12-01-2008", ""},           // a date
      {"2008/12/01", ""},
      {"1 000 000", ""},            // an amount
      {"7193 0833", ""},            // two groups
      {"123 456", ""},              // too few digits
      {"1234 5678 1234 5678", ""},  // a credit card
  };
  for (const Case& c : cases) {
    std::string number;
    zendo_phone_info info;
    EXPECT_EQ(zendo_recognise_phone(c.text, number, info), *c.number != '\0') << c.text;
    // A rejected candidate leaves number unwritten, so there is nothing more to compare.
    if (*c.number == '\0') continue;
    EXPECT_EQ(number, c.number) << c.text;
    EXPECT_EQ(info.country_code, c.country) << c.text;
    EXPECT_EQ(info.confidence, c.confidence) << c.text;
  }
}

TEST(PhoneNumber, FindsCallingCodes) {
  zendo_phone_country country;
  ASSERT_TRUE(check_phone_cc("442079460000", 3, country));
  EXPECT_EQ(country.code, 44);
  EXPECT_EQ(country.digits, 2u);
  EXPECT_EQ(country.min_length, 10);
  // The search stops at 1 although three digits may be read.
  ASSERT_TRUE(check_phone_cc("123", 3, country));
  EXPECT_EQ(country.code, 1);
  // No code begins with 80, a leading zero is refused at once, an empty text has no digit to try,
  // and 999 lies behind the last code.
  for (const char* digits : {"800", "044", "", "999"})
    EXPECT_FALSE(check_phone_cc(digits, 3, country)) << digits;
}

}  // namespace
}  // namespace Quellex
