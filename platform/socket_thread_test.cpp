#include "platform/socket.h"

#include <errno.h>

#include <array>
#include <string>
#include <thread>

#include "gtest/gtest.h"

namespace Quellex::platform {
namespace {

using namespace std::chrono_literals;

class SocketTest : public testing::Test {
 protected:
  void SetUp() override {
    listener_ = Socket::tcp();
    ASSERT_TRUE(listener_.bind({.address = kLoopbackAddress}) && listener_.listen(5));
    address_ = listener_.localEndpoint();
  }
  // Two ends of one connection.
  void connectBoth() {
    client_ = Socket::tcp();
    ASSERT_TRUE(client_.connect(address_, 5s));
    server_ = listener_.accept(5s);
    ASSERT_TRUE(server_);
  }

  Socket listener_;
  Endpoint address_;
  Socket client_;
  Socket server_;
};

TEST_F(SocketTest, CarriesBytesUntilThePeerHasFinished) {
  connectBoth();
  EXPECT_EQ(server_.peerEndpoint(), client_.localEndpoint());
  const std::string sent(5'000'000, 'x');  // more than the system buffers
  std::jthread sender([&] {
    EXPECT_EQ(client_.send(sent), static_cast<ptrdiff_t>(sent.size()));
    EXPECT_TRUE(client_.finishSending());
  });
  std::string received;
  std::array<char, 65536> buffer;
  ptrdiff_t count = 0;
  while ((count = server_.receive(buffer.data(), buffer.size())) > 0) received.append(buffer.data(), count);
  EXPECT_EQ(count, 0);
  EXPECT_TRUE(received == sent);
}

TEST_F(SocketTest, TellsThatThePeerHasFinishedBeforeAllIsReceived) {
  connectBoth();
  EXPECT_EQ(client_.send("unread"), 6);
  EXPECT_FALSE(server_.peerHasFinished());
  client_.finishSending();
  while (!server_.peerHasFinished()) std::this_thread::sleep_for(1ms);
  std::array<char, 10> buffer;
  EXPECT_EQ(server_.receive(buffer.data(), buffer.size()), 6);
}

TEST_F(SocketTest, ReportsErrorsByTheNumbersThatLogsCarry) {
  connectBoth();
  std::array<char, 10> buffer;

  EXPECT_TRUE(server_.setTimeouts(1ms, 1ms));
  EXPECT_EQ(server_.receive(buffer.data(), buffer.size()), -1);
  EXPECT_EQ(lastSocketError(), kSocketTimedOut);
  EXPECT_TRUE(server_.setNonBlocking(true));
  EXPECT_EQ(server_.receive(buffer.data(), buffer.size()), -1);
  EXPECT_EQ(lastSocketError(), kSocketWouldBlock);
  EXPECT_FALSE(listener_.accept(1ms));
  EXPECT_EQ(lastSocketError(), kSocketTimedOut);

  Socket second = Socket::tcp();
  EXPECT_FALSE(second.bind(address_));
  EXPECT_EQ(lastSocketError(), kSocketAddressInUse);

  listener_.close();
  EXPECT_FALSE(second.connect(address_, 5s));
  EXPECT_EQ(lastSocketError(), kSocketRefused);

  client_.close();
  // The first send brings the refusal, a later one meets it; no signal ends the program.
  while (server_.send("x") > 0) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(lastSocketError(), kSocketReset);
  EXPECT_EQ(client_.send("x"), -1);
  EXPECT_EQ(lastSocketError(), 10038);
  EXPECT_EQ(socketErrorFromErrno(ENOENT), 10022);
}

TEST_F(SocketTest, InterruptEndsWaitsOfOtherThreads) {
  connectBoth();
  std::jthread accepting([&] { EXPECT_FALSE(listener_.accept()); });
  std::jthread receiving([&] {
    char byte = 0;
    EXPECT_EQ(server_.receive(&byte, 1), 0);
  });
  std::this_thread::sleep_for(5ms);
  listener_.interrupt();
  server_.interrupt();
}

TEST_F(SocketTest, WaitsForWhicheverIsReady) {
  Socket receiver = Socket::udp();
  Socket sender = Socket::udp();
  ASSERT_TRUE(receiver.bind({.address = kLoopbackAddress}) && receiver.setNonBlocking(true));
  WakeUp wakeUp;
  std::array watched{Watched{.descriptor = receiver.descriptor()}, Watched{},
                     Watched{.descriptor = wakeUp.descriptor()}};
  EXPECT_EQ(waitForAny(watched, 1ms), 0);

  std::jthread other([&] { wakeUp.wake(); });
  EXPECT_EQ(waitForAny(watched), 1);
  EXPECT_TRUE(watched[2].readable && !watched[0].readable);
  EXPECT_TRUE(wakeUp.clear());
  EXPECT_FALSE(wakeUp.clear());

  EXPECT_EQ(sender.sendTo("query", receiver.localEndpoint()), 5);
  EXPECT_EQ(waitForAny(watched), 1);
  EXPECT_TRUE(watched[0].readable && !watched[2].readable);
  std::array<char, 100> buffer;
  Endpoint from;
  EXPECT_EQ(receiver.receiveFrom(buffer.data(), buffer.size(), from), 5);
  EXPECT_EQ(from, (Endpoint{kLoopbackAddress, sender.localEndpoint().port}));
  EXPECT_EQ(receiver.receiveFrom(buffer.data(), buffer.size(), from), -1);
  EXPECT_EQ(lastSocketError(), kSocketWouldBlock);
}

TEST(HostNames, AreLookedUp) {
  EXPECT_EQ(lookUpHost("127.0.0.1"), std::vector<uint32_t>{kLoopbackAddress});
  EXPECT_EQ(lookUpHost("localhost"), std::vector<uint32_t>{kLoopbackAddress});
  for (const char* nobody : {"no such host", "mail.invalid"}) {
    EXPECT_TRUE(lookUpHost(nobody).empty());
    EXPECT_EQ(lastSocketError(), kHostNotFound);
  }
}

}  // namespace
}  // namespace Quellex::platform
