#include "gui/admin/model/daemon_client.h"

#include <thread>

#include "gmock/gmock.h"
#include "gui/admin/model/protocol_catalogue.h"
#include "gui/admin/model/winsock_api.h"
#include "gui/common/reg_op.h"
#include "gui/common/test_support.h"

namespace Quellex::admin {
namespace {

using testing::HasSubstr;

class DaemonClientTest : public InstallFolderTest {
 protected:
  void listen() {
    ASSERT_TRUE(listener_.bind({platform::kLoopbackAddress, 0}) && listener_.listen(8));
    RegOp::product().Value("qxserve_port", listener_.localEndpoint().port);
  }

  // The daemon's side of one exchange. The reply comes in two pieces.
  std::jthread answer(const std::string& elements) {
    return std::jthread([this, elements] {
      platform::Socket client = listener_.accept();
      receiveReply(client, request_);
      client.send("<qx_engine>" + elements);
      client.send("</qx_engine>");
    });
  }

  platform::Socket listener_ = platform::Socket::tcp();
  std::string request_;
  const DaemonClient client_{std::chrono::minutes(1)};
};

TEST_F(DaemonClientTest, PicksTheAnswerOutOfTheReply) {
  listen();
  for (const auto& [reply, version] : {std::pair("<qx_rulefileversion>2.1</qx_rulefileversion>", "2.1"),
                                       {"<qx_rulefileversion></qx_rulefileversion>", ""},
                                       {"<qx_rc>1001</qx_rc>", " - "}}) {
    const std::jthread daemon = answer(reply);
    EXPECT_EQ(client_.GetRuleVersion(17), version);
  }
  EXPECT_EQ(request_,
            "<qx_engine><qx_function>qx_getruleversion</qx_function><qx_rulefileindex>17</qx_rulefileindex></"
            "qx_engine>");

  const std::string rest =
      "<qx_day>5</qx_day><qx_year>112</qx_year><qx_hour>14</qx_hour><qx_minutes>3</qx_minutes><qx_seconds>9</"
      "qx_seconds>";
  for (const auto& [month, time] : {std::pair("<qx_month>0</qx_month>", "01/05/12 14:03:09"),
                                    {"<qx_month>12</qx_month>", "01/05/13 14:03:09"},
                                    {"<qx_month>-504</qx_month>", " - "},
                                    {"", " - "}}) {
    const std::jthread daemon = answer(month + rest);
    EXPECT_EQ(client_.GetLastRuleUpdateTime(), time);
  }
}

TEST_F(DaemonClientTest, AnAbsentOrSilentDaemonIsLogged) {
  EXPECT_EQ(GetDaemonPort(), 8888);
  RegOp::product().Value("qxserve_port", 0);
  EXPECT_EQ(client_.GetRuleVersion(1), " - ");
  EXPECT_THAT(read("console.txt"), HasSubstr("Winsock Error: "));

  listen();
  EXPECT_EQ(DaemonClient(std::chrono::milliseconds(50)).GetLastRuleUpdateTime(), " - ");
  EXPECT_THAT(read("console.txt"), HasSubstr("Winsock Error: Connection timed out."));
}

TEST_F(DaemonClientTest, AQuestionCanBeCancelled) {
  listen();
  const std::jthread asking([](std::stop_token stop) {
    EXPECT_EQ(DaemonClient(platform::kForever, stop).GetRuleVersion(1), " - ");
  });
  listener_ = listener_.accept();  // the connection stays open until the thread has ended
}

TEST_F(DaemonClientTest, TheSocketRoutinesNeverWait) {
  listen();
  platform::Socket socket = CreateSocket();
  ASSERT_EQ(ConnectSocket(socket, "localhost", GetDaemonPort(), platform::kForever), 0);
  platform::Socket peer = listener_.accept();
  std::string text = "a";
  EXPECT_EQ(SendText(socket, ""), -1);
  EXPECT_EQ(ReceiveText(socket, text), -1);
  peer.send("b");
  peer.close();
  EXPECT_TRUE(platform::comesTrue([&] { return ReceiveText(socket, text) == 0; }));
  EXPECT_EQ(text, "ab");
}

TEST_F(DaemonClientTest, ProtocolsAreToldByTheirSockets) {
  const CProtocol tcp = CProtocols::GetProtocolInfoBySocketHandle(listener_.descriptor(), user_).value();
  EXPECT_EQ(std::tuple(tcp.AddressFamily, tcp.SocketType, tcp.Protocol, tcp.GuaranteedOrder),
            std::tuple(2, 1, 6, true));
  EXPECT_FALSE(CProtocols::GetProtocolInfoBySocketHandle(-1, user_));
  EXPECT_EQ(user_.texts.size(), 1u);

  CProtocols all;
  all.Add(tcp, "mine");
  all.Remove(1);
  EXPECT_TRUE(all.Item(1).Connectionless);
  EXPECT_EQ(all.Item("Mine").ProtocolName, "TCP");
  EXPECT_THROW(all.Remove("other"), std::out_of_range);
}

}  // namespace
}  // namespace Quellex::admin
