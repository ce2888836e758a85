/*
 * Checks the unscrambling of passwords, the many spellings of a proxy address and what incomplete
 * texts leave alone. Addresses are compared through choice(), the form in which requests get them,
 * while the last test looks at the fields themselves.
 */
#include "apps/common/http_proxy.h"

#include "gmock/gmock.h"

namespace Quellex {
namespace {

// Eleven different letters, so a wrong starting point or wrap shows in the result.
constexpr SiteSettings::Key11 kKey = {'A', 'B', 'C', 'D', 'E', 'F', 'G', 'H', 'I', 'J', 'K'};

TEST(HttpProxy, UnscramblePassword) {
  struct Case {
    std::string scrambled, password;
  };
  const Case cases[] = {
      {"", ""},          {"3A003D", "xCy"},  // a password character equal to the key's
      {"3a003d", "xCy"}, {"0000000000000000000000", "BCDEFGHIJKA"},
      {"3", "A"},
  };
  for (const Case& c : cases) EXPECT_EQ(unscramble_password(c.scrambled, kKey), c.password) << c.scrambled;
}

TEST(HttpProxy, TakesAddressesAsPeopleWriteThem) {
  struct Case {
    std::string host, address;
  };
  const Case cases[] = {
      {"proxy.example:3128", "proxy.example:3128"},
      {" proxy.example : 3128 ", "proxy.example:3128"},
      {"proxy.example", "proxy.example"},
      {"HTTP://proxy.example", "proxy.example"},
      {"http://proxy.example:3128/", "proxy.example:3128"},
      {"http://proxy.example/:3128", "proxy.example:3128"},
      {"proxy.example:3128:8080", "proxy.example:3128"},
      {"proxy.example::3128", "proxy.example:3128"},
      {"http://[::1]:3128", "[::1]:3128"},
      {"[::1]", "[::1]"},
      {"ann:secret@proxy.example:3128", "ann:secret@proxy.example:3128"},
      {"socks5://ann:secret@[::1]:1080", "socks5://ann:secret@[::1]:1080"},
      {"", ""},
      {":3128", ""},
  };
  for (const Case& c : cases) {
    // `use` has to be on, or choice() would give an empty address in all rows. The server has to
    // be empty, or a mere name would be ignored.
    HttpProxy proxy{.use = true};
    proxy.setHost(c.host);
    EXPECT_EQ(proxy.choice().address, c.address) << c.host;
  }
}

TEST(HttpProxy, LessThanBothPartsReplacesNothing) {
  HttpProxy proxy;
  proxy.server = "old";
  proxy.port = "1";
  proxy.password = "kept";
  proxy.setHost("");
  // Ignored only because a server is set already.
  proxy.setHost("no port");
  proxy.setLogin("no password", kKey);
  EXPECT_EQ(proxy.server + proxy.port + proxy.user, "old1");
  proxy.setHost(" proxy.example :3128");
  proxy.setLogin("Ann:", kKey);
  EXPECT_EQ(proxy.server + ' ' + proxy.port + ' ' + proxy.user + ' ' + proxy.password,
            "proxy.example 3128 Ann kept");
  // Split at the last colon, so the name keeps its own.
  proxy.setLogin("Ann:B:3A003D", kKey);
  EXPECT_EQ(proxy.user + ' ' + proxy.password, "Ann:B xCy");
}

}  // namespace
}  // namespace Quellex
