#include "engine/zendo/text/url.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

struct Case {
  std::string text;
  int status;
  std::string canonical;
  int hostType = ZENDO_HOST_NAME;
  bool nonPublic = false;
};

const Case kCases[] = {
    {"HTTP://ExAmple.COM/a//b/%41", 0, "HTTP://example.com/a/b/A"},
    {"http://3232235777/", 0, "http://192.168.1.1/", ZENDO_HOST_IPV4, true},
    {"http://0xC0.0xA8.1.1", 0, "http://192.168.1.1/", ZENDO_HOST_IPV4, true},
    {"http://[::ffff:10.0.0.1]/", 0, "http://10.0.0.1/", ZENDO_HOST_IPV4, true},
    {"http://[2001:DB8::1]:80/x", 0, "http://[2001:0db8::0001]:80/x", ZENDO_HOST_IPV6},
    {"http://[1:2]/", 0, "http://%5b1%3a2%5d/", ZENDO_HOST_UNKNOWN},
    {"http://example.com:0080", 0, "http://example.com:80/"},
    {"http://example.com:99999/", 0, "http://example.com%3a99999/", ZENDO_HOST_UNKNOWN},
    {"http://example.com?q=a b#f?", 0, "http://example.com/?q=a%20b#f?"},
    {"http://www.example.com./%2f%2Fx%0d%0ay", 0, "http://www.example.com/xy"},
    {"http://u:p@example.com/", 0, "http://u:p@example.com/"},
    // Where browsers go, however the road there is hidden.
    {"http://u@v@example.com/", 0, "http://u%40v@example.com/"},
    {"http:\\\\example.com\\x", 0, "http://example.com/x"},
    {"http:example.com", 0, "http://example.com/"},
    {"http:/example.com/", 0, "http://example.com/"},
    {"http:///\\example.com/", 0, "http://example.com/"},
    {"http://example.com\\@example.org/", 0, "http://example.com/@example.org/"},
    {"http://Bücher.example.com/", 0, "http://xn--bcher-kva.example.com/"},
    {"http://ｅxample。com/", 0, "http://example.com/"},
    {"http://ⓔx𝐚mple.ⓒom/", 0, "http://example.com/"},
    {"http://bu\u0308cher.com/", 0, "http://xn--bcher-kva.com/"},
    {"http://ex%C2%ADam\uFE0Fple.com/", 0, "http://example.com/"},
    {"http://example.com:/x", 0, "http://example.com/x"},
    {"http://8.8.010.0x8./", 0, "http://8.8.8.8/", ZENDO_HOST_IPV4},
    {"http://b%FC.com/", 0, "http://b%fc.com/", ZENDO_HOST_UNKNOWN},
    {"http://localhost/", 0, "http://localhost/", ZENDO_HOST_NAME, true},
    {"http://" + std::string(64, 'a') + ".com/", 0, "http://" + std::string(64, 'a') + ".com/",
     ZENDO_HOST_UNKNOWN},
    {"ftp://example.com", 0, "ftp://example.com"},
    {"mailto:joe@Example.com", 0, "mailto:joe@example.com"},
    {"example.com/word", 0, "example.com/word", ZENDO_HOST_UNKNOWN},
    {"http:///?x", 7, ""},
    {"", 7, ""},
    // Of long ones the beginning is kept, and the host always.
    {"http://example.com/" + std::string(2000, 'x'), ZENDO_URL_TOO_LONG, ""},
    {"http://example.com/" + std::string(400, '\x01'), ZENDO_URL_TOO_LONG, ""},
    {"http://" + std::string(2000, 'x') + "@example.com/", ZENDO_URL_TOO_LONG, ""},
    {"http://" + std::string(2000, '%') + "@example.com/", ZENDO_URL_TOO_LONG, ""},
};

TEST(Url, HasOneCanonicalText) {
  for (const Case& item : kCases) {
    SCOPED_TRACE(item.text);
    zendo_url url;
    ASSERT_EQ(zendo_url_parse(url, item.text), item.status);
    if (item.status == ZENDO_URL_TOO_LONG) {
      EXPECT_EQ(url.part(zendo_url::HOST), "example.com");
    }
    if (item.status != 0) continue;
    EXPECT_EQ(url.text(), item.canonical);
    EXPECT_EQ(url.host_type, item.hostType);
    EXPECT_EQ(url.non_public, item.nonPublic);
    // It is a fixed point, but where an escape stands for itself.
    zendo_url again;
    if (item.hostType != ZENDO_HOST_UNKNOWN) {
      EXPECT_EQ(zendo_url_parse(again, url.text()), 0);
      EXPECT_EQ(again.text(), url.text());
    }
  }
}

TEST(Url, IsBuiltFromItsPieces) {
  zendo_url url;
  zendo_url_clear(url);
  zendo_url_set_scheme(url, "http");
  zendo_url_add_slashes(url);
  zendo_url_set_userinfo(url, "me");
  zendo_url_set_host(url, "EXAMPLE.com");
  zendo_url_set_port(url, "81");
  zendo_url_set_query(url, "a=%3Cb");
  zendo_url_set_fragment(url, "c");
  EXPECT_TRUE(zendo_url_finish(url));
  EXPECT_EQ(url.text(), "http://me@example.com:81/?a=%3cb#c");
  EXPECT_EQ(url.part(zendo_url::HOST), "example.com");
  EXPECT_EQ(url.part(zendo_url::QUERY), "a=%3cb");

  zendo_url_clear(url);
  zendo_url_set_scheme(url, "http");
  zendo_url_add_slashes(url);
  zendo_url_set_host(url, "");
  EXPECT_EQ(url.text(), "http:");
  EXPECT_FALSE(zendo_url_finish(url));
}

TEST(Url, MailtoTakesAnAddressOnly) {
  for (const auto& [text, valid] : {std::pair{"mailto:a@example.com", true},
                                    {"mailto:a@example.com?subject=x", false},
                                    {"mailto:example.com", false},
                                    {"mailto://a@example.com", false}}) {
    zendo_url url;
    ASSERT_EQ(zendo_url_parse(url, text), 0);
    EXPECT_EQ(zendo_url_finish(url), valid) << text;
  }
}

TEST(Url, AsksTheCallbackForTheDomain) {
  const auto refuse = [](void* data, std::string_view host, size_t&) {
    *static_cast<std::string*>(data) = host;
    return 5;
  };
  std::string asked;
  zendo_url url;
  ASSERT_EQ(zendo_url_parse(url, "http://EXAMPLE.com./", refuse, &asked), 0);
  EXPECT_EQ(asked, "example.com.");
  EXPECT_TRUE(url.non_public);
  EXPECT_EQ(url.text(), "http://example.com./");
}

TEST(Punycode, EncodesAndDecodes) {
  const std::pair<std::u32string, std::string> cases[] = {{U"bücher", "bcher-kva"},
                                                          {U"почта", "80a1acny"},
                                                          {U"他们为什么不说中文", "ihqwcrb4cv8a8dqg056pqjye"},
                                                          {U"abc", "abc-"}};
  for (const auto& [text, encoded] : cases) {
    char output[64];
    size_t length = sizeof output;
    ASSERT_EQ(zendo_punycode_encode(text.data(), text.size(), output, length), 0);
    EXPECT_EQ(std::string_view(output, length), encoded);
    char32_t decoded[64];
    size_t count = std::size(decoded);
    ASSERT_EQ(zendo_punycode_decode(encoded, decoded, count), 0);
    EXPECT_EQ(std::u32string_view(decoded, count), text);
    length = 2;
    EXPECT_EQ(zendo_punycode_encode(text.data(), text.size(), output, length), 2);
  }
  char32_t decoded[4];
  size_t count = 4;
  EXPECT_EQ(zendo_punycode_decode("!", decoded, count), 1);
  count = 4;
  EXPECT_EQ(zendo_punycode_decode("99999999", decoded, count), 3);
}

}  // namespace
}  // namespace Quellex
