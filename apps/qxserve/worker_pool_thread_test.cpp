#include "apps/qxserve/worker_pool.h"

#include <atomic>

#include "gtest/gtest.h"
#include "platform/sync.h"

namespace Quellex {
namespace {

TEST(WorkerPool, DoesEachJobOnce) {
  std::atomic<int> sum = 0;
  platform::Semaphore done(0);
  WorkerPool pool(4, 4);
  for (int i = 1; i <= 1'000; ++i) {
    pool.submit([&, i] {
      sum += i;
      done.release();
    });
  }
  for (int i = 0; i < 1'000; ++i) ASSERT_TRUE(done.acquire(std::chrono::minutes(1)));
  EXPECT_EQ(sum, 500'500);
}

TEST(WorkerPool, GrowsOnlyWhileJobsAreStuck) {
  platform::Event letGo;
  platform::Event reached;
  WorkerPool pool(1, 2);
  EXPECT_EQ(pool.growWhenStuck(), platform::kForever);
  pool.submit([&] { letGo.wait(); });
  pool.submit([&] { reached.set(); });
  while (!reached.isSet()) {
    const platform::Timeout next = pool.growWhenStuck();
    reached.wait(std::min<platform::Timeout>(next, std::chrono::milliseconds(100)));
  }
  letGo.set();
}

TEST(WorkerPool, StopWaitsForBegunJobsAndDropsTheOthers) {
  platform::Event begun;
  std::atomic<int> finished = 0;
  WorkerPool pool(1, 1);
  pool.submit([&] {
    begun.set();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ++finished;
  });
  begun.wait();
  pool.submit([&] { finished += 10; });
  pool.stop();
  EXPECT_EQ(finished, 1);
}

}  // namespace
}  // namespace Quellex
