#include "platform/poller.h"

#include <array>
#include <thread>

#include "gtest/gtest.h"

namespace Quellex::platform {
namespace {

using namespace std::chrono_literals;

TEST(Poller, ReportsWhoIsReady) {
  Poller poller;
  WakeUp always;
  WakeUp once;
  std::array<void*, 4> ready;
  ASSERT_TRUE(poller.watch(always.descriptor(), &always));
  EXPECT_EQ(poller.wait(ready, 0s), 0u);

  always.wake();
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(poller.wait(ready, 0s), 1u);
    EXPECT_EQ(ready[0], &always);
  }
  poller.forget(always.descriptor());

  once.wake();
  for (const bool again : {false, true}) {
    // Another thread may hand something over while one waits.
    std::thread other([&] { poller.watchOnce(once.descriptor(), Poller::For::reading, &once, again); });
    EXPECT_EQ(poller.wait(ready, 60s), 1u);
    EXPECT_EQ(ready[0], &once);
    other.join();
    EXPECT_EQ(poller.wait(ready, 0s), 0u);
  }
}

}  // namespace
}  // namespace Quellex::platform
