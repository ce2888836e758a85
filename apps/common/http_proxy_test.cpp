#include "apps/common/http_proxy.h"

#include "gmock/gmock.h"

namespace Quellex {
namespace {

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

TEST(HttpProxy, TakesOnlyWhatHasBothParts) {
  HttpProxy proxy;
  proxy.server = "old";
  proxy.port = "1";
  proxy.password = "kept";
  proxy.setHost("no port");
  proxy.setLogin("no password", kKey);
  EXPECT_EQ(proxy.server + proxy.port + proxy.user, "old1");
  proxy.setHost(" proxy.example :3128");
  proxy.setLogin("Ann:", kKey);
  EXPECT_EQ(proxy.server + ' ' + proxy.port + ' ' + proxy.user + ' ' + proxy.password,
            "proxy.example 3128 Ann kept");
  proxy.setLogin("Ann:B:3A003D", kKey);
  EXPECT_EQ(proxy.user + ' ' + proxy.password, "Ann:B xCy");
}

}  // namespace
}  // namespace Quellex
