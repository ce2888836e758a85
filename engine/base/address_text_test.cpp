#include "engine/base/address_text.h"

#include <gtest/gtest.h>

#include <array>

#include "engine/base/text.h"

namespace Quellex {
namespace {

std::string bytesOf(int family, std::string_view text) {
  std::array<uint8_t, 16> address{};
  if (dns_text_to_addr(family, text, address.data()) != 1) return "invalid";
  return hexFromBytes({reinterpret_cast<const char*>(address.data()), family == kAddressIpv4 ? 4U : 16U});
}

TEST(AddressText, ReadsIpv4) {
  EXPECT_EQ(bytesOf(kAddressIpv4, "192.168.001.010"), "c0a8010a");
  EXPECT_EQ(bytesOf(kAddressIpv4, "0.0.0.000000255"), "000000ff");
  using namespace std::string_view_literals;
  for (const auto text : {"256.1.1.1"sv, "1.2.3"sv, "1..2.3"sv, "1.2.3.4 "sv, "1.2.3.4."sv, "1.2.3.4.5"sv,
                          ".1.2.3"sv, ""sv, "+1.2.3.4"sv, "1.2.3.4\0"sv}) {
    EXPECT_EQ(bytesOf(kAddressIpv4, text), "invalid") << text;
  }
}

TEST(AddressText, ReadsAndWritesIpv6) {
  struct Case {
    std::string_view text, bytes, written;
  };
  const Case cases[] = {
      {"::", "00000000000000000000000000000000", "::"},
      {"::1", "00000000000000000000000000000001", "::1"},
      {"2001:DB8:0:1:0:0:0:1", "20010db8000000010000000000000001", "2001:db8:0:1::1"},
      {"2001:db8:0:0:1:0:0:1", "20010db8000000000001000000000001", "2001:db8::1:0:0:1"},
      {"1:2:3:0:5:6:7:8", "00010002000300000005000600070008", "1:2:3:0:5:6:7:8"},
      {"::ffff:10.0.0.1", "00000000000000000000ffff0a000001", "::ffff:10.0.0.1"},
      {"::010.0.0.001", "0000000000000000000000000a000001", "::10.0.0.1"},
      {"1:2:3:4:5:6:255.255.255.255", "000100020003000400050006ffffffff", "1:2:3:4:5:6:ffff:ffff"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(bytesOf(kAddressIpv6, c.text), c.bytes) << c.text;
    std::array<uint8_t, 16> address{};
    dns_text_to_addr(kAddressIpv6, c.text, address.data());
    EXPECT_EQ(dns_addr_to_text(kAddressIpv6, address.data()), c.written);
  }
  for (const std::string text :
       {"", ":", ":::", "1::2::3", ":1::", "1:2:3:4:5:6:7", "1:2:3:4:5:6:7:8:9", "12345::", "::g", "::1 ",
        "1.2.3.4", "1:2:3:4:5:6:7:1.2.3.4", "::1.2.3", "::1.2.3.4:5"}) {
    EXPECT_EQ(bytesOf(kAddressIpv6, text), "invalid") << text;
  }
  EXPECT_EQ(bytesOf(kAddressIpv6, std::string(1000, ':') + "1.2.3.4"), "invalid");
  EXPECT_EQ(bytesOf(kAddressIpv6, std::string(1000, '1')), "invalid");
}

TEST(AddressText, RefusesOtherFamilies) {
  uint8_t address[16] = {};
  EXPECT_EQ(dns_text_to_addr(10, "::1", address), -1);
  EXPECT_EQ(dns_addr_to_text(10, address), "");
}

}  // namespace
}  // namespace Quellex
