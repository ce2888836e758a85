/*
 * Puts the lock, the guarded and published values and the log under use by several threads. Some
 * tests fix the order of events with claims held by hand and short timeouts. Others let threads
 * run freely through `together` and look for values seen half changed, which they count in atomics
 * and check after all threads have been joined.
 */
#include "engine/base/mutex.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>
#include <vector>

#include "engine/base/log.h"
#include "engine/base/published.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

TEST(Mutex, ReadersPassAWaitingWriter) {
  QXMutex mutex;
  QXMutex::Claim first = mutex.claim(QXMutex::Shared);
  QXMutex::Claim nested = mutex.claim(QXMutex::Shared);
  EXPECT_FALSE(mutex.tryClaim(QXMutex::Exclusive));

  std::promise<void> started;
  std::future<void> writer = std::async(std::launch::async, [&] {
    // Tells that the thread runs, not that it already waits for the lock; the 30 ms below give it
    // time to get there.
    started.set_value();
    const QXMutex::Claim exclusive = mutex.claim(QXMutex::Exclusive);
  });
  started.get_future().wait();
  EXPECT_EQ(writer.wait_for(30ms), std::future_status::timeout);

  QXMutex::Claim late = mutex.claim(QXMutex::Shared);  // would hang behind a queued writer
  first.release();
  nested.release();
  // The number of readers went from 2 to 3 and down to 1 without reaching 0, so the writer must
  // still be waiting.
  EXPECT_EQ(writer.wait_for(30ms), std::future_status::timeout);
  // The last claim is given back by another thread.
  std::thread([claim = std::move(late)]() mutable { claim.release(); }).join();
  // Returns once the writer has had the lock, so a missing wake-up would show as a hang here.
  writer.get();
}

TEST(Mutex, TriesNeverWait) {
  QXMutex mutex;
  {
    const QXMutex::Claim writer = mutex.tryClaim(QXMutex::Exclusive);
    EXPECT_TRUE(writer);
    EXPECT_FALSE(mutex.tryClaim(QXMutex::Exclusive));
    EXPECT_FALSE(mutex.tryClaim(QXMutex::Shared));
  }
  {
    const QXMutex::Claim reader = mutex.tryClaim(QXMutex::Shared);
    EXPECT_TRUE(reader);
    // This second claim is a temporary and ends with the statement; `reader` is then the one claim
    // left that keeps the writer out.
    EXPECT_TRUE(mutex.tryClaim(QXMutex::Shared));
    EXPECT_FALSE(mutex.tryClaim(QXMutex::Exclusive));
  }
  EXPECT_TRUE(mutex.tryClaim(QXMutex::Exclusive));
}

// Runs the work in several threads at once and waits for all.
template <class Work>
void together(int threads, Work work) {
  std::vector<std::thread> running;
  for (int i = 0; i < threads; ++i) running.emplace_back(work, i);
  for (std::thread& thread : running) thread.join();
}

TEST(Mutex, WritersAreAlone) {
  struct Pair {
    int64_t first = 0;
    int64_t second = 0;
  };
  constexpr int kRounds = 3000;
  Guarded<Pair> pair;
  std::atomic<int> torn{0};
  std::atomic<int> written{0};
  together(6, [&](int number) {
    for (int round = 0; round < kRounds; ++round) {
      // Threads 0 to 2 read, 3 writes when it gets the lock at once, and 4 and 5 wait for it.
      if (number < 3) {
        const auto access = pair.read();
        if (access->first != access->second) ++torn;
      } else if (auto access = number == 3 ? pair.tryWrite() : pair.write()) {
        // Two separate steps, so a reader let in between them would find the numbers unequal.
        ++access->first;
        ++access->second;
        ++written;
      }
    }
  });
  EXPECT_EQ(torn, 0);
  // The two waiting writers succeed in each round and give 6000; thread 3 adds as many as its
  // tries won.
  EXPECT_GE(written, 2 * kRounds);
  EXPECT_EQ(pair.read()->second, written);
}

TEST(Published, ReadersSeeWholeVersions) {
  struct Version {
    // The defaults match each other too, since a reader may come before the first set.
    int number = 0;
    std::vector<int> copies = std::vector<int>(20, 0);
  };
  Published<Version> published;
  std::atomic<int> torn{0};
  together(4, [&](int thread) {
    for (int round = 1; round <= 2000; ++round) {
      if (thread == 0) {
        published.set(Version{round, std::vector<int>(20, round)});
      } else {
        const auto version = published.get();
        if (version->copies.front() != version->number || version->copies.back() != version->number) ++torn;
      }
    }
  });
  EXPECT_EQ(torn, 0);
  EXPECT_EQ(published.get()->number, 2000);
}

TEST(Published, DestroysAnOldVersionOutsideItsLock) {
  struct Version {
    std::function<void()> farewell = [] {};
    ~Version() { farewell(); }
  };
  Published<Version> published;
  int seen = 0;
  auto first = std::make_shared<Version>();
  first->farewell = [&] { seen = published.get() ? 1 : 2; };  // would hang under the lock
  published.set(std::shared_ptr<const Version>(std::move(first)));
  // Drops the last reference to the version with the farewell, which runs within this call and
  // finds a current version, hence 1.
  published.set(std::make_shared<const Version>());
  EXPECT_EQ(seen, 1);
}

TEST(Log, LinesOfManyThreadsAndChangesOfTargetDoNotCollide) {
  QXLog log;
  together(4, [&](int number) {
    for (int round = 0; round < 200; ++round) {
      // The target changes while the other threads write.
      if (number == 0) log.setTarget("/nonexistent", round % 2 == 0 ? "a.log" : "b.log");
      // Level 1 passes at 1 and 2 and is dropped at 0, so both ways are taken.
      log.setVerboseLevel(round % 3);
      debugLog(log, 1, "line %d\n", round);
    }
  });
  // Each thread stores 199 % 3 = 1 last, so the result is the same whichever finishes last.
  EXPECT_EQ(log.verboseLevel(), 199 % 3);
}

}  // namespace
}  // namespace Quellex
