/*
 * Checks that saving statistics loses nothing. One test steps a save schedule by hand, without
 * waiting. The other has workers count into one context while its save thread and the main thread
 * write files to one folder, then loads them all into a fresh context and compares the sums with
 * the messages sent.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "engine/base/test_folder.h"
#include "engine/zendo/statistics.h"
#include "engine/zendo/statistics/save_thread.h"
#include "platform/file.h"

namespace Quellex {
namespace {

TEST(ZendoSaveThread, SavesLongWhenTheLongIntervalIsOver) {
  SaveSchedule schedule(10, 25);
  for (int round = 0; round < 2; ++round) {
    // Two waits of 10 make 20, so 5 remain until 25 and that save is long. The second round shows
    // that the sum then starts again from 0.
    for (const auto& [wait, isLong] : {std::pair(10, false), {10, false}, {5, true}}) {
      const SaveSchedule::Save next = schedule.next();
      EXPECT_EQ(next.wait, wait);
      EXPECT_EQ(next.isLong, isLong);
    }
  }
  SaveSchedule regular(10, 0);
  for (int i = 0; i < 5; ++i) EXPECT_FALSE(regular.next().isLong);
}

// Messages, posted values, saves of the thread and of others at once: whatever was
// counted is in the files at the end.
TEST(ZendoStatisticsThreads, NoCountIsLostBetweenThem) {
  constexpr uint32_t kThreads = 4;
  TestFolder folder;
  zendo_context* kit = zendo_init(kThreads);
  zendo_set_default_no_words(kit, false);
  ASSERT_EQ(zendo_prepare(kit), ZENDO_OK);
  std::atomic<bool> threadSaved = false;
  ASSERT_EQ(zendo_start_savethread(kit, folder.path(), 1, 2, [&] { threadSaved = true; }), ZENDO_OK);

  std::atomic<uint32_t> running = kThreads;
  std::atomic<uint32_t> messages = 0;
  std::vector<std::thread> threads;
  for (uint32_t t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      // A worker stops only when the save thread has reported a save and 100 rounds are done.
      for (int i = 0; !threadSaved || i < 100; ++i) {
        const std::string mail =
            "Subject: hi\n\nsame text " + std::to_string(i % 50) + " http://example.com/\n";
        EXPECT_EQ(zendo_process_message(kit, nullptr, mail, {.spam = t % 2 == 0}), ZENDO_OK);
        EXPECT_EQ(zendo_process_ext_value(kit, ZENDO_RAW, "posted", {1}), ZENDO_OK);
        ++messages;
      }
      --running;
    });
  }
  std::vector<std::string> files;
  while (running > 0) {
    files.push_back(folder / ("saved" + std::to_string(files.size())));
    // The reset matters: counts left in the context would reach a second file too, and the sum
    // would exceed messages.
    EXPECT_EQ(zendo_calculate_save_statistics(kit, files.back(), {.only_active = true, .reset = true}),
              ZENDO_OK);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  for (std::thread& thread : threads) thread.join();
  // Has to follow the joins, as workers use the context, and precede the folder listing.
  EXPECT_EQ(zendo_free(kit), ZENDO_OK);  // saves the rest

  zendo_context* sum = zendo_init(0);
  ASSERT_EQ(zendo_prepare(sum), ZENDO_OK);
  const std::vector<std::string> names = platform::listFolder(folder.path()).value();
  for (const std::string& name : names) EXPECT_EQ(zendo_load_statistics(sum, folder / name), ZENDO_OK);
  for (const auto& [type, feature] :
       {std::pair(ZENDO_RAW, "posted"), {ZENDO_LatinBasic, "same"}, {ZENDO_URL, "http://example.com/"}}) {
    zendo_stat_record record;
    EXPECT_EQ(zendo_query_feature(sum, type - ZENDO_FEATURE_BASE, feature, record), ZENDO_OK) << feature;
    // Every round counts each feature once, whether spam or not.
    EXPECT_EQ(record.counters[ZENDO_COUNT_ALL], messages) << feature;
  }
  zendo_free(sum);
}

}  // namespace
}  // namespace Quellex
