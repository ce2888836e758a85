/*
 * Pins down the edge cases of the shared helpers: odd password lengths, proxy texts with a part
 * missing, replacements that contain what they replace, and XML tags with attributes or without an
 * end.
 */
#include "apps/common/helpers.h"

#include "gmock/gmock.h"

namespace Quellex {
namespace {

// Letters in a row show which key byte was used: zero bytes give back the key, from B on with A
// last.
constexpr SiteSettings::Key11 kKey = {'A', 'B', 'C', 'D', 'E', 'F', 'G', 'H', 'I', 'J', 'K'};

TEST(Helpers, UnscramblePassword) {
  struct Case {
    std::string scrambled, password;
  };
  // 3A ^ 'B' (42) is 78, "x"; 00 leaves "C"; 3D ^ 'D' (44) is 79, "y". A single digit counts as a
  // byte: 3 ^ 42 is 41, "A".
  const Case cases[] = {
      {"", ""},          {"3A003D", "xCy"},  // a password character equal to the key's
      {"3a003d", "xCy"}, {"0000000000000000000000", "BCDEFGHIJKA"},
      {"3", "A"},
  };
  for (const Case& c : cases) EXPECT_EQ(unscramble_password(c.scrambled, kKey), c.password) << c.scrambled;
}

TEST(Helpers, HttpProxyTakesOnlyWhatHasBothParts) {
  HttpProxy proxy;
  proxy.server = "old";
  proxy.port = "1";
  proxy.password = "kept";
  proxy.setHost("no port");
  proxy.setLogin("no password", kKey);
  EXPECT_EQ(proxy.server + proxy.port + proxy.user, "old1");
  proxy.setHost("proxy.example:3128");
  // The name is taken, but an empty password leaves the old one.
  proxy.setLogin("Ann:", kKey);
  EXPECT_EQ(proxy.server + ' ' + proxy.port + ' ' + proxy.user + ' ' + proxy.password,
            "proxy.example 3128 Ann kept");
  proxy.setLogin("Ann:3A003D", kKey);
  EXPECT_EQ(proxy.password, "xCy");
}

TEST(Helpers, TextHelpers) {
  std::string quoted = "\"\"a \"b\" c\"";
  trim_quotes(quoted);
  EXPECT_EQ(quoted, "a \"b\" c");
  EXPECT_EQ(hex_string(10) + ' ' + hex_string(255) + ' ' + hex_string(4096), "0a ff 1000");

  std::string text = "aaa\r\nb\r\n";
  replace_all(text, "\r\n", "\n");
  // Would not end if the inserted text were searched again.
  replace_all(text, "a", "aa");
  replace_all(text, "", "x");
  EXPECT_EQ(text, "aaaaaa\nb\n");
}

TEST(Helpers, XmlElementsByName) {
  const std::string xml = "<r><D:href>one</D:href><D:href a='1'>no</D:href><D:href><b>two</b></D:href></r>";
  for (const char* path : {"D:href", "//D:href", ".D:href"}) {
    std::vector<XmlRange> ranges;
    ASSERT_TRUE(xml_select(xml, path, ranges));
    // The element with an attribute is passed over.
    ASSERT_EQ(ranges.size(), 2u);
    EXPECT_EQ(xml_value(xml, "b", ranges[1]), "two");
    // The document has a "b", but not within the first range.
    EXPECT_EQ(xml_value(xml, "b", ranges[0]), "");
  }
  std::vector<XmlRange> none;
  EXPECT_FALSE(xml_select("<a>not closed", "a", none));
  EXPECT_EQ(xml_value(xml, "D:href"), "one");
}

}  // namespace
}  // namespace Quellex
