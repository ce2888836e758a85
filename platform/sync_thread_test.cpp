#include "platform/sync.h"

#include <atomic>
#include <thread>
#include <vector>

#include "gtest/gtest.h"

namespace Quellex::platform {
namespace {

using namespace std::chrono_literals;

TEST(Semaphore, LetsInNoMoreThanItsUnits) {
  Semaphore free(3, 3);
  std::atomic<int> inside = 0;
  std::atomic<int> most = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 200; ++round) {
        free.acquire();
        const int now = ++inside;
        for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
        }
        --inside;
        EXPECT_TRUE(free.release());
      }
    });
  }
  threads.clear();
  EXPECT_LE(most, 3);
  EXPECT_FALSE(free.release()) << "all units are back, so one more passes the maximum";
  EXPECT_TRUE(free.acquire(0us) && free.acquire(0us) && free.acquire(0us));
  EXPECT_FALSE(free.acquire(0us));
  EXPECT_FALSE(free.acquire(1000us));
}

TEST(Event, StaysSetUntilReset) {
  Event event;
  EXPECT_FALSE(event.wait(0us));
  std::jthread setter([&] { event.set(); });
  EXPECT_TRUE(event.wait());
  EXPECT_TRUE(event.wait(0us));
  event.reset();
  EXPECT_FALSE(event.wait(100us));
}

// Waits on a condition in several threads and counts who comes back.
class ConditionTest : public testing::Test {
 protected:
  void startWaiters(int count, Timeout timeout) {
    for (int i = 0; i < count; ++i) {
      threads_.emplace_back([this, timeout] {
        std::lock_guard lock(mutex_);
        ++waiting_;
        const bool signalled = condition_.wait(mutex_, timeout);
        ++(signalled ? woken_ : timedOut_);
      });
    }
    // Who holds the mutex while all are counted knows that they wait.
    while (counted(waiting_) < count) std::this_thread::yield();
  }
  int counted(const int& number) {
    std::lock_guard lock(mutex_);
    return number;
  }

  RecursiveMutex mutex_;
  Condition condition_;
  int waiting_ = 0;
  int woken_ = 0;
  int timedOut_ = 0;
  std::vector<std::jthread> threads_;
};

TEST_F(ConditionTest, SignalWakesOneAndBroadcastAll) {
  startWaiters(4, kForever);
  condition_.signal();
  while (counted(woken_) < 1) std::this_thread::yield();
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(counted(woken_), 1);
  condition_.broadcast();
  threads_.clear();
  EXPECT_EQ(woken_, 4);
}

TEST_F(ConditionTest, SignalIsNotKeptForLaterWaiters) {
  condition_.signal();
  condition_.broadcast();
  startWaiters(2, 20ms);
  threads_.clear();
  EXPECT_EQ(timedOut_, 2);
  condition_.signal();  // those that gave up are no longer in the queue
}

}  // namespace
}  // namespace Quellex::platform
