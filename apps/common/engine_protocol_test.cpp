/*
 * Checks the text of requests, the reading of score replies and the receiving of replies over a
 * real loopback connection. The socket tests play both sides in one thread: the daemon's end sends
 * first, then receiveReply() runs on the client's end.
 */
#include "apps/common/engine_protocol.h"

#include "gtest/gtest.h"

namespace Quellex {
namespace {

using namespace std::string_literals;

TEST(EngineRequest, AMailCannotEndItsElement) {
  // The suffix "s" keeps the zero byte and what follows it; a plain C string would end there.
  const std::string mail = "Subject: x\r\n\r\n</qx_msg></qx_engine>\0<b></b>"s;
  EXPECT_EQ(EngineRequest("qx_addmessage2").addMail(mail).add("qx_offset", "100").text(),
            "<qx_engine><qx_function>qx_addmessage2</qx_function>"
            "<qx_msg>Subject: x\r\n\r\n< /qx_msg>< /qx_engine><b></b></qx_msg>"
            "<qx_offset>100</qx_offset></qx_engine>");
}

TEST(EngineReply, ScoreSummaryAndPhishFlag) {
  const auto reply = readScoreReply(
      "<qx_engine><score>87</score><qx_summary>a <b>\r\nExtra-info-charsets: x</qx_summary>"
      "<qx_phish>1</qx_phish></qx_engine>");
  ASSERT_TRUE(reply);
  EXPECT_EQ(reply->score, 87);
  EXPECT_EQ(reply->summary, "a <b>\r\nExtra-info-charsets: x");
  EXPECT_TRUE(reply->phish);
  EXPECT_FALSE(readScoreReply("<qx_engine><qx_rc>1001</qx_rc></qx_engine>"));
}

// A connection to a daemon of the test's own.
struct Connection {
  // One thread is enough, since the listener's queue takes the connection before accept() is
  // called.
  Connection() {
    platform::Socket listener = platform::Socket::tcp();
    EXPECT_TRUE(listener.bind({.address = platform::kLoopbackAddress}) && listener.listen(1));
    client = platform::Socket::tcp();
    EXPECT_TRUE(client.connect(listener.localEndpoint()));
    daemon = listener.accept();
  }
  platform::Socket client, daemon;
};

TEST(EngineReply, IsReceivedUpToItsEndTag) {
  Connection connection;
  std::string reply;
  connection.daemon.send("<qx_engine>x</qx_eng");
  // Half an end tag doesn't count, so the wait runs out. The bytes read so far go with this call,
  // and the next reply starts clean.
  EXPECT_EQ(receiveReply(connection.client, reply, std::chrono::milliseconds(1)), ReplyEnd::failed);
  EXPECT_EQ(platform::lastSocketError(), platform::kSocketTimedOut);

  connection.daemon.send("<qx_engine>y</qx_engine>");
  EXPECT_EQ(receiveReply(connection.client, reply), ReplyEnd::complete);
  EXPECT_EQ(reply, "<qx_engine>y</qx_engine>");

  connection.daemon.send("<qx_engine>");
  connection.daemon.close();
  // Closing ends the wait, although no timeout is given.
  EXPECT_EQ(receiveReply(connection.client, reply), ReplyEnd::closedEarly);
}

TEST(EngineReply, EndsAtTheLengthThatClientsRead) {
  Connection connection;
  std::string reply;
  // The filler alone takes up the whole buffer, so the end tag behind it is not looked at and
  // `reply` stays empty.
  connection.daemon.send(std::string(kMaxEngineReply, 'x') + std::string(kEngineEndTag));
  EXPECT_EQ(receiveReply(connection.client, reply), ReplyEnd::closedEarly);
  EXPECT_EQ(reply, "");
}

}  // namespace
}  // namespace Quellex
