#include <gtest/gtest.h>

#include "engine/kalto/domains/dns_label.h"
#include "engine/kalto/domains/hoster_language.h"
#include "engine/kalto/domains/url_scanner.h"

namespace Quellex {
namespace {

std::string shown(const kaltodom_result& result) { return std::to_string(result.code) + ' ' + result.domain; }

TEST(DnsLabel, EscapesAndKeepsLabelsShort) {
  EXPECT_EQ(dns_label_escape("", ".Ab_1.\xE9"), ".Ab_5f1_2e_e9");
  EXPECT_EQ(dns_label_escape_lc("", "Ab_1"), "_41b_5f1");
  EXPECT_EQ(dns_label_escape("", std::string(61, 'a')), std::string(60, 'a') + ".a");
  EXPECT_TRUE(dns_label_escape("", 'a' + std::string(20, '!'))->ends_with("_2.1"));
  EXPECT_EQ(dns_label_escape("", std::string("a\0", 2)), std::nullopt);

  int type;
  const std::string data = "x.y" + std::string(70, '!');
  EXPECT_EQ(dns_label_unescape(*dns_label_escape("mail.example", '\x01' + data), type),
            "mail.example" + data);
  EXPECT_EQ(type, 1);
  EXPECT_EQ(dns_label_unescape("_4.1", type), "A");
  for (const char* broken : {"_4g", "_4", "_"}) EXPECT_EQ(dns_label_unescape(broken, type), std::nullopt);
}

TEST(UrlScanner, Normalises) {
  const struct {
    const char *url, *text, *domain;
  } cases[] = {
      {"HTTP://WWW.Example.COM:80/A%41/b%20c?x#y", "HTTP://www.example.com/AA/b%20c?x#y", "www.example.com"},
      {"ftp://Ann:pw@a.example:021/", "ftp://Ann:pw@a.example/", "a.example"},
      {"http://example.com:81#frag", "http://example.com:81", "example.com"},
      {"https://example.com:80/dir/", "https://example.com:80/dir/", "example.com"},
      {"http://example.com:70000?", "http://example.com", "example.com"},
      {"http://%77w&#119%2E%45x.com/&#119&#46;", "http://www.ex.com/w.;", "www.ex.com"},
      {"example.com/a%0A b", "example.com/a%0a", "example.com"},
      {"example.com/a^b/c?d^e%zz/f", "example.com/a/c?d^e/f", "example.com"},
      {"http://2130706433/", "http://127.0.0.1/", "127.0.0.1"},
      {"http://[::1]/", "http://0.0.0.1/", "0.0.0.1"},
      {"/only/a/path", "", ""},
      {"http://www./", "http://www.", ""},
  };
  for (const auto& [url, text, domain] : cases) {
    const kaltodom_url parsed = kaltodom_parse_url(url);
    EXPECT_EQ(parsed.text, text) << url;
    EXPECT_EQ(parsed.domain(), domain) << url;
  }
}

TEST(UrlScanner, WritesTheComponentsAskedFor) {
  const char* url = "https://ann@www.A.org:80/x";
  EXPECT_EQ(kaltodom_parse_url(url, KALTODOM_HOST | KALTODOM_PORT).text, "a.org:80");
  EXPECT_EQ(kaltodom_parse_url(url, KALTODOM_SCHEME | KALTODOM_USER | KALTODOM_WWW | KALTODOM_PATH).text,
            "https://ann@www./x");
}

TEST(Kaltodom, FindsTheRuleOfAUrl) {
  kaltodom_error error;
  auto context = kaltodom_create_from_text(
      "# hosters\r\n#!code\nUSER\t[a-z]+\nHOME\t/~(${USER})\n \n"
      "5 ${HOME}\t$1.${get_hoster()}\n6\t.\t\tinner\n"
      "#!hosters\nExample.com 5 anything\nb.example.com\t6\n0x7f.0x0.0x0.0x1 5\n",
      error);
  ASSERT_TRUE(context) << error.line;
  const auto check = [&](const char* url) { return shown(kaltodom_check_url(*context, url)); };
  EXPECT_EQ(check("http://www.example.com:8080/~Ann/"), "0 Ann.example.com");
  EXPECT_EQ(check("http://a.b.example.com"), "0 inner");
  EXPECT_EQ(check("http://0177.1/~bob"), "0 bob.127.0.0.1");
  EXPECT_EQ(check("http://www.b.example.com/"), "6 ") << "the hoster's own page";
  EXPECT_EQ(check("http://example.com/other"), "6 ");
  EXPECT_EQ(check("http://notexample.com/~ann"), "10 ");
  EXPECT_EQ(check("/path"), "3 ");
  EXPECT_EQ(shown(kaltodom_check_url_tf(*context, "http://x.org/~ann", "y.org", 5)), "0 ann.y.org");
  EXPECT_EQ(shown(kaltodom_check_url_tf(*context, "http://x.org/", "X.org", 6)), "6 ");
  EXPECT_EQ(shown(kaltodom_check_url_tf(*context, "http://x.org/", "x.org", 7)), "3 ");

  ASSERT_EQ(kaltodom_update_line(*context, 0, "^http:", "all.${get_hoster( )}"), KALTODOM_OK);
  EXPECT_EQ(check("http://a.example.com/other"), "0 all.example.com");
  EXPECT_EQ(check("http://www.other.org/"), "0 all.www.other.org");
  EXPECT_EQ(check("ftp://other.org/"), "6 ");
}

TEST(Kaltodom, FillsTemplates) {
  const std::string label(60, 'x');
  std::string manyGroups;
  for (int i = 0; i < 40; ++i) manyGroups += "()";
  const struct {
    std::string pattern, output, result;
  } cases[] = {
      {"/(a.*)", "${tolower($1)}-${encode( $1 )}-${encode_lower($1)}", "0 ab.c-_41b_2ec-ab_2ec"},
      {".", "${md5(\"\")}", "0 d41d8cd98f00b204e9800998ecf8427e"},
      {"(q?)(z)?(h)", "${ifexists($1,\"a\",$2,\"d\")}${ifexists($3 , \"a\",\"b\")}", "0 da"},
      {"(Ab)",
       "${encode_ifexists($1,$1,\"\")}${encode_lower_ifexists($2,\"\",$1)}${encode_ifexists($1,\"\",$1)}",
       "0 _41bab"},
      {"(.|\\n)(t)", "$2", "0 t"},
      {".", label.substr(1) + "${tolower(\"AB\")}" + label,
       "0 " + label.substr(1) + "a.b" + label.substr(1) + ".x"},
      {"(h)", "$2", "3 "},
      {"(q?)h", "$1", "3 "},
      {".", "${encode(\"\")}", "3 "},
      {manyGroups + "h", "x", "7 "},
      {"^(.*)*(.*)*\\1\\2[!#]", "x", "8 "},
  };
  for (const auto& [pattern, output, result] : cases) {
    kaltodom context;
    context.match_limit = 1500;
    ASSERT_EQ(kaltodom_update_line(context, 0, pattern, output), KALTODOM_OK) << output;
    EXPECT_EQ(shown(kaltodom_check_url(context, "http://example.org/Ab.c")), result) << output;
  }
}

TEST(HosterLanguage, NamesTheLineOfAnError) {
  std::string doubling = "A\tx\n";
  for (int i = 0; i < 17; ++i) doubling += "A\t${A}${A}\n";
  const std::pair<std::string, int> cases[] = {
      {"2 a\tb", 3},
      {"1 a\tb\n", 3},
      {"2 a\t\n", 3},
      {"2 a\n", 3},
      {"2 (\tb\n", 3},
      {"2 ${NONE}\tb\n", 3},
      {"2 a\t$x\n", 3},
      {"2 a\t${md5($1,$2)}\n", 3},
      {"2 a\t${ifexists($1,$2)}\n", 3},
      {"2 a\t${get_hoster($1)}\n", 3},
      {"2 a\t${md5(\"a)}\n", 3},
      {"#\n", 3},
      {"#!hosters\nexample.com\n", 4},
      {"#!hosters\nexample.com 2\n", 4},
      {"#!hosters\ncom 1\n", 4},
      {"#!hosters\n300.1.1.1 1\n", 4},
      {doubling, 20},
  };
  for (const auto& [text, line] : cases) {
    kaltodom_error error;
    EXPECT_FALSE(kaltodom_create_from_text("#!code\n1 a\tb\n" + text, error)) << text;
    EXPECT_EQ(error.line, line) << text;
  }
  kaltodom_error error;
  EXPECT_FALSE(kaltodom_create("/no/such/file", error));
  EXPECT_EQ(error.code, KALTODOM_CANT_OPEN);
}

}  // namespace
}  // namespace Quellex
