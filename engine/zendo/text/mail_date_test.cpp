/*
 * Pins down three ways to a time: plain UTC fields, a date that is found and then parsed with its
 * zone added, and a whole field read with the zone taken off. Many cases share 5 Feb 2008 10:00,
 * which is 1202205600 in UTC, so their expected times differ from it by the zone alone.
 */
#include "engine/zendo/text/mail_date.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

// Takes the year and month as people write them; std::tm counts years from 1900 and months from 0.
std::tm date(int year, int month, int day, int hour = 0) {
  std::tm fields{};
  fields.tm_year = year - 1900;
  fields.tm_mon = month - 1;
  fields.tm_mday = day;
  fields.tm_hour = hour;
  return fields;
}

TEST(MailDate, CountsSecondsOfUtcDates) {
  std::tm epoch = date(1970, 1, 1);
  EXPECT_EQ(utc_time(epoch), 0);
  EXPECT_EQ(epoch.tm_wday, 4);
  std::tm before = date(1969, 12, 31);
  EXPECT_EQ(utc_time(before), -1);
  // Hour 24 has to carry into 29 February, as 2000 is a leap year.
  std::tm leap = date(2000, 2, 28, 24);
  EXPECT_EQ(utc_time(leap), 951782400);
  EXPECT_EQ(leap.tm_mday, 29);
  std::tm late = date(2100, 1, 1);  // beyond 32 bits
  EXPECT_EQ(utc_time(late), 4102444800);
}

TEST(MailDate, ReadsDatesWithTheirZone) {
  const struct {
    const char *value, *found;
    int64_t time;
  } cases[] = {
      {"Tue, 5 Feb 2008 10:00:00 +0130 (x)", "5 Feb 2008 10:00:00 +0130", 1202211000},
      {"5 february 108 10:00 gmt", "5 february 108 10:00 gmt", 1202205600},
      {"5 Feb 2008 10:00 B", "5 Feb 2008 10:00 B", 1202198400},
      {"5 Feb 2008 10:00 PDT", "5 Feb 2008 10:00 PDT", 1202180400},
      {"29 Feb 2007 10:00 z", "29 Feb 2007 10:00 z", -1},
      {"5 Feb 2008 24:00 z", "5 Feb 2008 24:00 z", -1},
      {"5 Feb 2008 10:00 J", "5 Feb 2008 10:00 J", -1},
      {"5 Feb 2008 10:00", "", -1},
      {"5 Fex 2008 10:00 z", "", -1},
  };
  for (const auto& [value, found, time] : cases) {
    // Finding checks only the form, so 29 Feb 2007 is found here and refused by the parser.
    EXPECT_EQ(zendo_find_date(value), found);
    EXPECT_EQ(zendo_parse_date(found), time) << value;
  }
}

// +0130 gives 5400 seconds less than UTC here, and 5400 more in the test above.
TEST(MailDate, MailProgramsTakeTheZoneOff) {
  const struct {
    const char* value;
    int64_t time;
  } cases[] = {
      {"Tue, 5 Feb 2008 10:00:00 +0130 (x)", 1202200200},
      {"from a by b id 12; Tue, 5 Feb 2008\t10:00:00 -0500", 1202223600},
      {"5 Feb 08 10:00 UTC", 1202205600},
      {"5 Feb 2008 10:00 CET", 1202205600},
      {"5 Feb 2008 10:00 B", 1202205600},
      {"5 Feb 2008 10:00 PDT", 1202230800},
      {"31 Dec 1998 23:59:60 +0000", 915148799},
      {"5 Feb 98 10:00 GMT", 886672800},
      {"30 Feb 2008 10:00 GMT", -1},
      {"5 Feb 2008 10:00", -1},
      {"", -1},
  };
  for (const auto& [value, time] : cases) EXPECT_EQ(mail_time(value), time) << value;
}

}  // namespace
}  // namespace Quellex
