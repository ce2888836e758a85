#include "gui/admin/model/proxy_control.h"

#include "gmock/gmock.h"
#include "gui/common/test_support.h"
#include "platform/service.h"

namespace Quellex::admin {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using ProxyControlTest = InstallFolderTest;

TEST_F(ProxyControlTest, AProxyThatDoesNotComeUpIsTold) {
  const ProxyControl proxy(user_, ProxyControl::asService, std::chrono::minutes(1));
  EXPECT_EQ(QXTray_Message(proxy.ServiceStateText()), "Tolvane Anti-Spam");
  platform::installService(kProxyService, {"false"});
  EXPECT_EQ(QXTray_Message(proxy.ServiceStateText()), "Tolvane Anti-Spam - off");

  EXPECT_FALSE(proxy.RestartProxy());
  EXPECT_THAT(user_.texts, ElementsAre("Unable to start the Tolvane Anti-Spam Proxy"));
  EXPECT_THAT(read("console.txt"), HasSubstr("StartProxy() Error "));
}

TEST_F(ProxyControlTest, AProxyThatStillRunsIsToldAndNotStartedAgain) {
  const auto deaf = platform::ServiceSession::open(kProxyService);
  const ProxyControl proxy(user_, ProxyControl::asService, std::chrono::milliseconds(30));
  EXPECT_EQ(QXTray_Message(proxy.ServiceStateText()), "Tolvane Anti-Spam - on");
  EXPECT_FALSE(proxy.RestartProxy());
  EXPECT_THAT(user_.texts, ElementsAre("Unable to stop the Tolvane Anti-Spam Proxy"));
}

TEST_F(ProxyControlTest, WaitsForAProxyThatIsSlowToStop) {
  const platform::OtherProcess slow([] {
    const auto service = platform::ServiceSession::open(kProxyService);
    service->waitForStop();
    return ::usleep(200'000);
  });
  const ProxyControl proxy(user_, ProxyControl::asService, std::chrono::minutes(1));
  ASSERT_TRUE(platform::comesTrue([&] { return proxy.running(); }));
  EXPECT_TRUE(proxy.StopProxy());
  EXPECT_EQ(platform::serviceState(kProxyService), platform::ServiceState::notInstalled);
}

TEST_F(ProxyControlTest, AsAProcessOnlyTheInstalledOneIsStopped) {
  platform::createFolders(pathOf("other"));
  std::vector<platform::ChildProcess> running;
  for (const char* file : {"qxrelay", "other/qxrelay"}) {
    ASSERT_TRUE(platform::copyFile("/bin/sleep", pathOf(file)));
    running.push_back(platform::ChildProcess::start({.words = {pathOf(file), "100"}}).value());
  }
  const ProxyControl proxy(user_, ProxyControl::asProcess);
  EXPECT_TRUE(proxy.running());
  EXPECT_TRUE(proxy.StopProxy());
  EXPECT_TRUE(running[0].wait());
  EXPECT_FALSE(running[1].wait(platform::Timeout::zero()));
  running[1].kill();
}

}  // namespace
}  // namespace Quellex::admin
