#include "platform/socket_owner.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace Quellex::platform {
namespace {

TEST(SocketOwner, OnlyAnEndThatAProgramHoldsHasOne) {
  Socket listener = Socket::tcp();
  ASSERT_TRUE(listener.bind({.address = kLoopbackAddress}) && listener.listen(1));
  const Endpoint place = listener.localEndpoint();
  EXPECT_EQ(listenerOwner(place), ::geteuid());

  Socket client = Socket::tcp();
  ASSERT_TRUE(client.connect(place));
  EXPECT_EQ(peerOwner(client), std::nullopt) << "not accepted yet";
  const Socket served = listener.accept();
  EXPECT_EQ(peerOwner(client), ::geteuid());
  EXPECT_EQ(peerOwner(served), ::geteuid());

  client.close();
  EXPECT_EQ(peerOwner(served), std::nullopt);
  listener.close();
  EXPECT_EQ(listenerOwner(place), std::nullopt);
}

}  // namespace
}  // namespace Quellex::platform
