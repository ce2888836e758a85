/*
 * Tests TcpSocket and graceful_close() over real loopback connections, and the error texts by
 * themselves. Before each socket test the fixture connects peer_ to listener_ and lets reader_
 * accept, so what one of the two sends arrives at the other. One thread is enough, because the
 * system completes a connection in the listener's queue before accept() is called.
 */
#include "apps/common/tcp_socket.h"

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "gmock/gmock.h"

namespace Quellex {
namespace {

class TcpSocketTest : public testing::Test {
 protected:
  void SetUp() override {
    // Port 0 takes a free port, so the tests don't depend on a fixed one; peer_ then asks the
    // listener which it got.
    ASSERT_GE(listener_.bind("127.0.0.1", 0), 0);
    ASSERT_GE(listener_.listen(), 0);
    ASSERT_GE(peer_.connect("127.0.0.1", listener_.socket().localEndpoint().port), 0);
    ASSERT_GE(reader_.accept(listener_), 0);
  }

  const TestFolder folder_;
  // Must stand before the sockets: they keep a reference to it and are destroyed first.
  Logger logger_{folder_ / ""};
  TcpSocket listener_{logger_}, peer_{logger_}, reader_{logger_};
};

TEST_F(TcpSocketTest, CarriesBytes) {
  EXPECT_EQ(reader_.peer_address(), "127.0.0.1");
  EXPECT_EQ(peer_.send_bytes("hello"), 5);
  char bytes[8];
  EXPECT_EQ(reader_.recv_bytes(bytes, sizeof bytes), 5);
  EXPECT_TRUE(peer_.close());
  EXPECT_TRUE(peer_.close());
  EXPECT_EQ(reader_.recv_bytes(bytes, sizeof bytes), 0);

  const uint16_t port = listener_.socket().localEndpoint().port;
  listener_.close();
  EXPECT_EQ(peer_.connect("127.0.0.1", port), -1);
  // The error of the refused attempt must still be readable after connectToAny() has dropped the
  // socket.
  EXPECT_EQ(platform::lastSocketError(), platform::kSocketRefused);
  EXPECT_EQ(peer_.descriptor(), -1);
}

TEST_F(TcpSocketTest, ReachesAHostOfWhichSomeAddressesAreDead) {
  const uint32_t refuses = platform::kLoopbackAddress + 1, silent = platform::kLoopbackAddress + 2;
  const uint16_t port = listener_.socket().localEndpoint().port;
  // A queue that is full answers nobody.
  TcpSocket full(logger_), first(logger_), second(logger_);
  ASSERT_GE(full.bind("127.0.0.3", port), 0);
  ASSERT_TRUE(full.socket().listen(0));
  // Nobody accepts from this queue, so the first connection fills it and the second waits out its
  // 50 ms.
  ASSERT_GE(first.connectToAny({silent}, port, platform::kForever), 0);
  EXPECT_EQ(second.connectToAny({silent}, port, std::chrono::milliseconds(50)), -1);

  // The refusal costs almost nothing, the silent address uses up half of the second, and the live
  // one still has the other half.
  EXPECT_GE(peer_.connectToAny({refuses, silent, platform::kLoopbackAddress}, port, std::chrono::seconds(1)),
            0);
  EXPECT_EQ(peer_.peer_address(), "127.0.0.1");
  EXPECT_EQ(peer_.connectToAny({refuses, refuses}, port, std::chrono::seconds(1)), -1);
  EXPECT_EQ(peer_.connectToAny({}, port, std::chrono::seconds(1)), -1);
}

TEST_F(TcpSocketTest, GracefulCloseWaitsForThePeer) {
  // The ten bytes are read and dropped, then the peer's end lets the socket close. The second call
  // fails because nothing is open any more.
  peer_.send_bytes("unexpected");
  peer_.socket().finishSending();
  EXPECT_TRUE(graceful_close(reader_.socket()));
  EXPECT_FALSE(graceful_close(reader_.socket()));
}

TEST_F(TcpSocketTest, GracefulCloseGivesUpOnAPeerThatStays) {
  EXPECT_FALSE(graceful_close(reader_.socket(), std::chrono::milliseconds(1)));
  EXPECT_EQ(platform::lastSocketError(), platform::kSocketTimedOut);
  char byte;
  // Although the close was given up, our end of sending has reached the peer.
  EXPECT_EQ(peer_.recv_bytes(&byte, 1), 0);
}

TEST_F(TcpSocketTest, ReportsWhereItListens) {
  const uint16_t port = listener_.socket().localEndpoint().port;
  TcpSocket second(logger_);
  EXPECT_EQ(second.bind("", port), -1);
  EXPECT_THAT(*readFile(folder_ / "proxyreport.txt"),
              testing::AllOf(testing::HasSubstr(" : Listening to port: 0 on address: 127.0.0.1\n"),
                             testing::HasSubstr(" : Could not bind to port: " + std::to_string(port) +
                                                " on address: ALL\n")));
}

TEST(SocketErrors, HaveTexts) {
  EXPECT_EQ(winsock_error_string("Shutdown connection", 10061),
            "Shutdown connection: Connection refused (10061)");
  // 10030 falls between the rows 10024 and 10035.
  EXPECT_EQ(winsock_error_string("x", 10030), "x: unknown error (10030)");
  EXPECT_EQ(winsock_error_string(std::string(300, 'x'), 10030), std::string(255, 'x'));
  EXPECT_EQ(TcpSocket::error_text(10054), "Winsock Error Number : 10054.  Connection reset by peer.");
  EXPECT_EQ(TcpSocket::error_text(10060), "Winsock Error Number : 10060.  ");
}

}  // namespace
}  // namespace Quellex
