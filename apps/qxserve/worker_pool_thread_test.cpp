/*
 * Gives the pool a finder that takes jobs from a list, with a semaphore that counts them. The
 * tests check that each job runs once, that stuck jobs make the pool grow, and what stop() waits
 * for.
 */
#include "apps/qxserve/worker_pool.h"

#include <atomic>
#include <memory>

#include "gtest/gtest.h"
#include "platform/sync.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

// A pool with the jobs that a test gives it.
class WorkerPoolTest : public testing::Test {
 protected:
  // An assertion that fails leaves the test before its own stop(), and the finder might then wait
  // forever. A second stop() finds no pool and does no harm.
  ~WorkerPoolTest() override { stop(); }

  void start(size_t threads, size_t limit) {
    pool_ = std::make_unique<WorkerPool>([this](platform::Timeout patience) { return find(patience); },
                                         threads, limit);
  }
  void add(WorkerPool::Job job) {
    {
      const std::lock_guard lock(mutex_);
      jobs_.push_back(std::move(job));
    }
    available_.release();
  }
  void stop() {
    stopped_ = true;
    available_.release(1'000);
    pool_.reset();
  }

  bool allFound() {
    const std::lock_guard lock(mutex_);
    return jobs_.empty();
  }

  platform::Event threadEnded_;  // so the pool knows of its stop

 private:
  WorkerPool::Job find(platform::Timeout patience) {
    // A shared_ptr calls its deleter even for a null pointer. So the event is set when a thread
    // that has looked for jobs at least once ends.
    thread_local const std::shared_ptr<void> farewell(nullptr, [this](void*) { threadEnded_.set(); });
    // Looks at stopped_ again after waiting, because the permits from stop() come without jobs and
    // the list may be empty.
    if (stopped_ || !available_.acquire(patience) || stopped_) return {};
    const std::lock_guard lock(mutex_);
    WorkerPool::Job job = std::move(jobs_.front());
    jobs_.pop_front();
    return job;
  }

  std::atomic<bool> stopped_ = false;
  platform::Semaphore available_{0};
  std::mutex mutex_;
  std::deque<WorkerPool::Job> jobs_;
  std::unique_ptr<WorkerPool> pool_;
};

TEST_F(WorkerPoolTest, DoesEachJobOnce) {
  std::atomic<int> sum = 0;
  platform::Semaphore done(0);
  start(4, 4);
  for (int i = 1; i <= 1'000; ++i) {
    add([&, i] {
      sum += i;
      done.release();
    });
  }
  for (int i = 0; i < 1'000; ++i) ASSERT_TRUE(done.acquire(60s));
  stop();
  // 1 + 2 + ... + 1,000 = 1,000 * 1,001 / 2.
  EXPECT_EQ(sum, 500'500);
}

TEST_F(WorkerPoolTest, StuckJobsHoldUpNoOther) {
  platform::Event letGo;
  platform::Event reached;
  // Of 2 threads one looks and one is stuck. Doubling to 4 leaves three for jobs, and to 8 seven,
  // enough for the five stuck ones and the last.
  start(2, 8);
  for (int i = 0; i < 5; ++i) add([&] { letGo.wait(); });
  add([&] { reached.set(); });
  EXPECT_TRUE(reached.wait(60s));
  letGo.set();
  stop();
}

TEST_F(WorkerPoolTest, StopWaitsForBegunJobsAndDropsTheOthers) {
  platform::Event begun;
  std::atomic<int> finished = 0;
  start(2, 2);
  add([&] {
    begun.set();
    // The looking thread ends only when the pool is stopping, so this job is sure to finish after
    // stop() has begun.
    threadEnded_.wait();
    std::this_thread::sleep_for(50ms);
    ++finished;
  });
  EXPECT_TRUE(begun.wait(60s));
  add([&] { finished += 10; });  // one thread always looks, so nobody can begin it yet
  while (!allFound()) std::this_thread::yield();
  stop();
  // 0 would mean that stop() didn't wait, 11 that the queued job ran as well.
  EXPECT_EQ(finished, 1);
}

}  // namespace
}  // namespace Quellex
