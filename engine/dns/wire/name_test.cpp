/*
 * Checks names in wire form, the names of codes, and the arithmetic and byte form of times. The
 * names go from text to bytes and back, with cases on both sides of each limit; the times are
 * tried where they overflow or are infinite.
 */
#include "engine/dns/wire/name.h"

#include <gtest/gtest.h>

#include "engine/dns/wire/test_messages.h"
#include "engine/dns/wire/time.h"

namespace Quellex {
namespace {

TEST(DnsName, TextsBecomeNamesAndBack) {
  // Three labels of 63 and one of 61 make 3 * 64 + 62 + 1 = 255 bytes, the most a name may have.
  const std::string label(63, 'x'), longest = label + '.' + label + '.' + label + '.' + label.substr(2);
  const struct {
    std::string text, back;
    bool absolute;
  } cases[] = {{"a.B", "a.B", false},     {"a.B.", "a.B", true},
               {".", "", true},           {"", "", true},
               {"\\065bc", "Abc", false}, {"a\\. \\0@.x", "a\\.\\032\\000\\@.x", false},
               {longest, longest, false}, {longest + '.', longest, true}};
  for (const auto& [text, back, absolute] : cases) {
    // Starts with the wrong value, so the test fails if the function doesn't set it.
    bool read = !absolute;
    const auto name = dns_text_to_name(text, &read);
    ASSERT_TRUE(name && dns_name_valid(*name)) << text;
    EXPECT_EQ(dns_name_to_text(*name), back);
    EXPECT_EQ(read, absolute) << text;
  }
  // Empty labels, a backslash with nothing behind it, a number over 255, a label of 64 bytes, and
  // names one and two bytes too long.
  for (const std::string& bad : std::vector<std::string>{"a..b", ".a", "a..", "a\\", "\\256", label + 'x',
                                                         longest + 'x', longest + ".x"}) {
    EXPECT_FALSE(dns_text_to_name(bad)) << bad;
  }
}

TEST(DnsName, ComparesByLabelsWithoutCase) {
  EXPECT_EQ(dns_name_subdomain(wire("a.b.Example.org"), wire("example.ORG")), 2);
  EXPECT_EQ(dns_name_subdomain(wire("org"), wire("org")), 0);
  EXPECT_EQ(dns_name_subdomain(wire("x\\003org"), wire("org")), -1);  // the same bytes, inside a label
  EXPECT_EQ(dns_name_compare(wire("a.B"), wire("A.b")), 0);
  // The first labels decide; "z" and "a" are not reached.
  EXPECT_LT(dns_name_compare(wire("aa.z"), wire("b.a")), 0);
  EXPECT_LT(dns_name_compare(wire("a"), wire("a.a")), 0);
  EXPECT_EQ(dns_name_suffix(wire("a.b.c"), 2), wire("b.c"));
  EXPECT_EQ(dns_name_suffix(wire("a"), 2), "");
}

TEST(DnsName, ReversesAddresses) {
  EXPECT_EQ(dns_ipv4_reverse_name(0xc0000201), wire("1.2.0.192.in-addr.arpa"));
  // The last byte is written first and its low digit before its high one, so 0xa1 opens the name
  // as 1.a.
  const uint8_t address[16] = {0x20, 0x01, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xa1};
  const std::string text = dns_name_to_text(*dns_ipv6_reverse_name(address));
  EXPECT_TRUE(text.starts_with("1.a.0.0.") && text.ends_with(".1.0.0.2.ip6.arpa")) << text;
}

TEST(DnsCodes, HaveNames) {
  // A count above 0 is a success too.
  EXPECT_STREQ(dns_error_text(17), "successeful completion");
  EXPECT_STREQ(dns_error_text(DNS_E_NOBUFS), "no buffer space available");
  EXPECT_STREQ(dns_error_text(-23), "unknown error");
  EXPECT_STREQ(orvel_strerror(orvel_dns_error(DNS_E_NODATA)), "ORVEL no data in specified location");
  // This code exists but has no text, so callers must be ready for null.
  EXPECT_EQ(orvel_strerror(ORVEL_NO_PARSER), nullptr);
  EXPECT_EQ(dns_code_by_name(dns_type_names(), "Txt"), DNS_TXT);
  EXPECT_EQ(dns_type_name(65), "TYPE#65");
}

TEST(DnsTime, RoundsAndSaturates) {
  const auto at = dns_time::fromMicroseconds;
  // The difference is 999'800 microseconds, cut to 999. Cutting each time to milliseconds first
  // would give 1000.
  EXPECT_EQ(dns_time_diff_ms(at(10'000'400), at(9'000'600)), 999);
  // 3'000'000'000 milliseconds don't fit; the result stops one below INT32_MAX.
  EXPECT_EQ(dns_time_diff_ms(at(3'000'000'000'000), {}), INT32_MAX - 1);
  EXPECT_EQ((at(2'147'483'000'000'000) + dns_time::fromMilliseconds(INT64_MAX)).seconds(), INT32_MAX - 1);
  EXPECT_TRUE((dns_time::infinite() - at(5)).isInfinite());
  EXPECT_EQ(dns_time_mul(-3, at(1'500'000)), at(-4'500'000));
  // The product overflows downwards, so it stops at the lowest value instead of wrapping round.
  EXPECT_EQ(dns_time_mul(INT64_MAX, at(-2)), at(INT64_MIN));
  EXPECT_TRUE(dns_time_mul(2, dns_time::infinite()).isInfinite());
}

TEST(DnsTime, TravelsAsEightBytes) {
  const std::pair<dns_time, const char*> kCases[] = {
      {dns_time::fromMicroseconds(258'000'003), "0000010200000003"},
      {dns_time::fromMicroseconds(-1'000'002), "fffffffffffffffe"},
      {dns_time::infinite(), "7fffffff7fffffff"}};
  for (const auto& [time, hex] : kCases) {
    std::string bytes;
    dns_time_put(bytes, time);
    EXPECT_EQ(hexFromBytes(bytes), hex);
    dns_bytes in(bytes);
    EXPECT_EQ(dns_time_get(in), time) << hex;
  }
}

}  // namespace
}  // namespace Quellex
