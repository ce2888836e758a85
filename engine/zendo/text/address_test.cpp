/*
 * Checks the address functions with tables of cases: reading IPv4 in several forms, writing IPv6,
 * telling special addresses and finding the registrable domain. The tests for writing and
 * classifying read their texts with the parsers first, so a broken parser shows up there, too. The
 * domain cases rest on the real suffix list, so a change to that list can alter their results.
 */
#include "engine/zendo/text/address.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(ZendoAddress, ReadsTheFormsOfIpv4) {
  struct Case {
    std::string_view text;
    int form;
    std::string expected;  // empty: no address
  };
  // 3232235777 is 192 * 2^24 + 168 * 2^16 + 2^8 + 1, and 4294967296 is 2^32, one more than four
  // bytes hold. Octal 0300 is 192 and 0250 is 168.
  const Case cases[] = {
      {"0x7f.1", 0, "127.0.0.1"},
      {"127.1", 0, "127.0.0.1"},
      {"3232235777", 0, "192.168.1.1"},
      {"0300.0250.0.1", 0, "192.168.0.1"},
      {"256.1.1.1", 0, ""},
      {"1.2.3.256", 0, ""},
      {"4294967296", 0, ""},
      {"1.2.3.4.5", 0, ""},
      {"1.2.3.", 0, ""},
      {"::ffff:10.0.0.1", 0, "10.0.0.1"},
      {"::1.2.3.4", 0, "1.2.3.4"},
      {"", 0, ""},
      {" 1.2.3.4", 0, ""},
      {"1.2.3", -10, ""},
      {"1.2.3.4", -10, "1.2.3.4"},
      {"0x1.0x2.0x3.0x4", -16, "1.2.3.4"},
      {"1.2.3.4", -16, ""},
      {"01.02.03.010", -8, "1.2.3.8"},
      {"0x01020304", 16, "1.2.3.4"},
      {"16909060", 10, "1.2.3.4"},
      {"1.2.3.4", 7, ""},
  };
  for (const Case& item : cases) {
    zendo_ipv4 address{};
    const bool read = zendo_ipv4_from_text(item.text, address, item.form);
    // A failed read becomes an empty text, which matches the cases without an address.
    EXPECT_EQ(read ? zendo_ipv4_to_text(address) : "", item.expected) << item.text;
  }
}

TEST(ZendoAddress, WritesIpv6WithItsFirstZeros) {
  const std::pair<std::string_view, std::string> cases[] = {
      {"::1", "::0001"},
      {"2001:db8::", "2001:0db8::"},
      {"2001:0:1:0:0:0:0:2", "2001::0001:0000:0000:0000:0000:0002"},
      {"::ffff:10.0.0.1", "10.0.0.1"},
      // Not a mapped address: the bytes before its 0xffff are not all zero.
      {"1::ffff:a00:1", "0001::ffff:0a00:0001"},
  };
  for (const auto& [text, expected] : cases) {
    zendo_ipv6 address{};
    EXPECT_EQ(zendo_ipv6_parse(text, address), text.size());
    EXPECT_EQ(zendo_ipv6_to_text(address), expected);
  }
  zendo_ipv6 address{};
  // A second "::" spoils the whole address, while a foreign character only ends the reading.
  EXPECT_EQ(zendo_ipv6_parse("1::2::3", address), 0u);
  EXPECT_EQ(zendo_ipv6_parse("::1]", address), 3u);
}

TEST(ZendoAddress, TellsSpecialAddresses) {
  // Several ranges are tried on both sides of their edges, such as 172.15 and 172.32 around 172.16
  // to 172.31.
  const std::pair<std::string_view, bool> cases[] = {
      {"0.1.2.3", true},
      {"10.1.1.1", true},
      {"127.0.0.1", true},
      {"172.15.0.1", false},
      {"172.16.0.1", true},
      {"172.32.0.1", false},
      {"192.168.0.1", true},
      {"192.169.0.1", false},
      {"169.254.1.1", true},
      {"169.253.1.1", false},
      {"100.63.0.1", false},
      {"100.64.0.1", true},
      {"100.127.255.1", true},
      {"100.128.0.1", false},
      {"224.0.0.1", true},
      {"240.0.0.1", false},
      {"::", true},
      {"::1", true},
      {"::2", false},
      {"fc00::1", true},
      {"fd12:3456::1", true},
      {"fec0::1", true},
      {"fe80::1", true},
      {"fe40::1", false},
      {"ff02::1", true},
      {"2001:db8::1", false},
      {"::ffff:10.0.0.1", true},
      {"::ffff:8.8.8.8", false},
  };
  for (const auto& [text, special] : cases) {
    zendo_ipv4 v4{};
    zendo_ipv6 v6{};
    if (text.find(':') == text.npos) {
      ASSERT_TRUE(zendo_ipv4_from_text(text, v4));
      EXPECT_EQ(zendo_ipv4_is_special(v4), special) << text;
    } else {
      ASSERT_EQ(zendo_ipv6_parse(text, v6), text.size());
      EXPECT_EQ(zendo_ipv6_is_special(v6), special) << text;
    }
  }
}

TEST(ZendoAddress, FindsTheRegistrableDomain) {
  struct Case {
    std::string name;
    int result;
    std::string domain;
  };
  const Case cases[] = {
      {"www.example.co.uk", 0, "example.co.uk"},
      {"example.com.", 0, "example.com"},
      {"a.b.example.com", 0, "example.com"},
      {"example.rs.sr", 0, "example.rs.sr"},
      {"", 1, ""},
      {"localhost", 2, ""},
      {std::string(64, 'a') + ".com", 2, ""},
      {"co.uk", 3, ""},
      {".com", 3, ""},
      {std::string(256, 'a'), 4, ""},
      {"a.nosuch", 5, ""},
      {"com", 6, ""},
  };
  for (const Case& item : cases) {
    // Starts at a value that no case gives, so that the check for 0 below proves that failures
    // reset it.
    size_t offset = 99;
    EXPECT_EQ(zendo_get_registered_domain(item.name, offset), item.result) << item.name;
    if (item.result == 0) {
      // The added dots make the domain end at a label border and allow for a name that ends in a
      // dot itself.
      EXPECT_TRUE((item.name.substr(offset) + ".").starts_with(item.domain + ".")) << item.name;
    } else {
      EXPECT_EQ(offset, 0u);
    }
  }
  // Only a whole entry of the list counts, not a name that ends in one.
  EXPECT_FALSE(suffix_known("example.com"));
}

}  // namespace
}  // namespace Quellex
