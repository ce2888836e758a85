#include <gtest/gtest.h>

#include <future>
#include <latch>
#include <shared_mutex>
#include <thread>

#include "engine/dns/cache/replies.h"
#include "engine/dns/cache/rwlock.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

TEST(DnsCacheThreads, BusyReadersSeeWholeEntries) {
  dns_cache cache({2000});
  std::vector<std::jthread> readers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([&](const std::stop_token& stop) {
      for (uint32_t n = 0; !stop.stop_requested(); n = (n + 1) % 100) {
        uint32_t address = n;
        int32_t ttl = 0;
        dns_cache_get_a4(cache, std::to_string(n), address, ttl);
        ASSERT_EQ(address, n);
      }
    });
  }
  for (uint32_t n = 0; n < 1000; ++n)
    EXPECT_EQ(dns_cache_put_a4(cache, std::to_string(n % 100), n % 100, 60), ORVEL_OK);
}

TEST(DnsRwlock, NewReadersPassAWaitingWriterOnlyWhereTheyArePreferred) {
  for (const bool prefersReaders : {false, true}) {
    dns_rwlock lock(prefersReaders);
    std::shared_lock reader(lock);
    EXPECT_FALSE(std::unique_lock(lock, std::try_to_lock));
    bool written = false;
    std::latch begins(1);
    const auto writing = std::async(std::launch::async, [&] {
      begins.count_down();
      const std::lock_guard writer(lock);
      written = true;
    });
    begins.wait();
    const auto mayRead = [&lock] { return std::shared_lock(lock, std::try_to_lock).owns_lock(); };
    // Refused as soon as the writer waits, however long its thread takes to begin.
    while (!prefersReaders && mayRead()) std::this_thread::yield();
    auto passes = std::async(std::launch::async, [&] {
      const std::shared_lock newReader(lock);
      return !written;
    });
    passes.wait_for(prefersReaders ? 1min : 10ms);
    EXPECT_EQ(mayRead(), prefersReaders);
    reader.unlock();
    EXPECT_EQ(passes.get(), prefersReaders);
  }
}

}  // namespace
}  // namespace Quellex
