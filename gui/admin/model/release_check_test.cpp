#include "gui/admin/model/release_check.h"

#include "gmock/gmock.h"
#include "gui/admin/model/test_support.h"
#include "platform/test_http_server.h"

namespace Quellex::admin {
namespace {

using platform::TestHttpServer;
using testing::HasSubstr;
using testing::Not;
using ReleaseCheckTest = ModelTest;

TEST(Releases, AreComparedAsNumbers) {
  for (const char* newer : {"6.0.1", "6.1", "7", "10.0.0"})
    EXPECT_TRUE(IsNewerVersion(newer, "6.0.0")) << newer;
  for (const char* other : {"6.0.0", "5.9.9", "6", "6.0.x", ""})
    EXPECT_FALSE(IsNewerVersion(other, "6.0.0")) << other;
}

TEST_F(ReleaseCheckTest, TheSettingsDecideWhatFollows) {
  using enum ReleaseStep;
  struct Case {
    std::string wanted, silenced, release;
    ReleaseStep step;
  };
  const Case cases[] = {
      {"no", "", "7.0.0", nothing},       {"no", "", "", nothing},
      {"yes", "", "", startUpdater},      {"yes", "", "6.0.0", startUpdater},
      {"yes", "", "6.0.1", showNotice},   {"yes", "6.0.9", "6.0.10", showNotice},
      {"yes", "6.0.9", "6.0.9", nothing}, {"yes", "7.0.0", "6.5.1", nothing},
      {"yes", "6.1", "6.1", nothing},     {"yes", "soon", "6.1", showNotice},
  };
  for (const Case& c : cases) {
    start("enable_upgrade_notification=" + c.wanted);
    silenceRelease(*state_, c.silenced);
    EXPECT_EQ(stored("last_upgrade_notification"), c.silenced);
    EXPECT_EQ(stepAfterCheck(state_->ProxyConf, c.release, "6.0.0"), c.step)
        << c.silenced << " " << c.release;
  }
}

TEST_F(ReleaseCheckTest, ReadsTheVersionFile) {
  for (const auto& [body, status, release, error] :
       {std::tuple<std::string, int, std::string, int>("version= 6.0.1 \r\nmore", 200, "6.0.1", 0),
        {"nothing", 200, "", 0},
        {"version=7", 404, "", 22},
        {"version=7", 302, "", 22},  // it names no other place
        {"version=7\n" + std::string(100, 'x'), 200, "", 63}}) {
    const TestHttpServer server([reply = TestHttpServer::reply(body, status)](const auto&) { return reply; });
    EXPECT_EQ(GetLatestVersion("http://" + server.host(), {.ProxyServer = "unused.invalid"}), release);
    EXPECT_EQ(server.requests().at(0).line(), "GET /quellex/pdversion.txt");
    const std::string log = read("console.txt");
    EXPECT_THAT(log.substr(log.rfind("errorCode")), HasSubstr("= " + std::to_string(error) + "\r\n"));
  }
}

TEST_F(ReleaseCheckTest, GoesThroughTheWebProxyWithItsLogin) {
  const TestHttpServer proxy([](const TestHttpServer::Request& request) {
    return request.head.find("Basic YW5uOnNlY3JldA==") != std::string::npos
               ? TestHttpServer::reply("version=7")
               : TestHttpServer::reply("", 407, "Proxy-Authenticate: Basic realm=\"x\"\r\n");
  });
  const std::string port = proxy.host().substr(proxy.host().find(':') + 1);
  EXPECT_EQ(GetLatestVersion("http://maker.example", {true, "127.0.0.1", port, "ann", "secret"}), "7");
  EXPECT_EQ(proxy.requests().back().line(), "GET http://maker.example/quellex/pdversion.txt");
  EXPECT_THAT(proxy.requests().back().head, HasSubstr("User-Agent: QXPlenar"));
  EXPECT_THAT(read("console.txt"), Not(HasSubstr("secret")));
}

}  // namespace
}  // namespace Quellex::admin
