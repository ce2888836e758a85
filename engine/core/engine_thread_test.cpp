/*
 * Eight threads score one message again and again while the main thread publishes rule files,
 * reloads them, changes options and teaches messages. Rule ids carry the number of their file, so
 * each verdict shows which file judged it. A scoring must see one whole file, neither a part of it
 * nor a blend of two. The threads share only the engine and a few atomics, which are checked once
 * all threads have ended.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <set>
#include <thread>
#include <vector>

#include "engine/base/result.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/message/message.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr char kMessage[] =
    "From: a@b.example\r\nSubject: offer\r\n\r\nEvery rule of every file hits this message.\r\n";
// Must stay below 100, or the ids of one generation would run into those of the next.
constexpr int kRules = 40;

// A minute or more by hand: QUELLEX_SOAK_SECONDS=120.
std::chrono::seconds soakTime() {
  const char* seconds = std::getenv("QUELLEX_SOAK_SECONDS");
  return std::chrono::seconds(seconds ? std::atoi(seconds) : 3);
}

// Generation n has the rules n * 100 and up, so a hit tells the file it comes
// from.
void publishRules(const TestFolder& folder, int generation) {
  // Generation 2 gets the ids 200 to 239; judgedBy divides by 100 and finds 2 again for each of
  // them.
  std::string lines;
  for (int i = 0; i < kRules; ++i) {
    lines += ruleLine(generation * 100 + i, 1);
  }
  writeRuleText(folder / ("qx1.bin.full." + ruleVersion(generation)), lines);
}

// Generations of the rules that hit; how many hit.
std::pair<std::set<int>, int> judgedBy(const QXMessage& message) {
  std::set<int> generations;
  int hits = 0;
  for (const Evidence& evidence : message.verdict().reasons) {
    // Reasons from other sources have no rule id in their name.
    if (evidence.source != "rule") continue;
    generations.insert(std::atoi(evidence.name.c_str()) / 100);
    ++hits;
  }
  return {generations, hits};
}

TEST(EngineThreads, ScoringGoesOnWhileRulesAndOptionsChange) {
  const TestFolder folder;
  std::ofstream(folder / "quellex.conf") << "enable_word_training=yes\n";
  publishRules(folder, 1);
  QXEngine engine(folder.path());

  std::atomic<bool> stop = false;
  std::atomic<int> scored = 0, mixed = 0, failed = 0;
  std::atomic<int64_t> longest = 0;
  auto score = [&] {
    while (!stop) {
      const auto start = steady_clock::now();
      QXMessage message(engine);
      unsigned result = 0;
      const int code = message.computeScore(kMessage, sizeof kMessage - 1, &result);
      const int64_t took =
          std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start).count();
      // Keeps the maximum without a lock: a failed exchange loads the current value into seen, and
      // the loop ends as soon as that is no smaller than took.
      for (int64_t seen = longest; took > seen && !longest.compare_exchange_weak(seen, took);) {
      }
      const auto [generations, hits] = judgedBy(message);
      if (code != QX_OK) ++failed;
      // Catches two faults: hits from two files, and hits from one file that was only partly in
      // force.
      if (generations.size() != 1 || hits != kRules) ++mixed;
      ++scored;
    }
  };

  // All first scorings at once: one of them initialises.
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      unsigned result = 0;
      engine.computeScore(kMessage, sizeof kMessage - 1, &result);
      score();
    });
  }
  const auto end = steady_clock::now() + soakTime();
  // Starts at 2, as generation 1 was published before the engine was made.
  for (int generation = 2; steady_clock::now() < end; ++generation) {
    publishRules(folder, generation);
    EXPECT_EQ(engine.reloadRules(folder.path()), QX_OK);
    engine.options().setOption("spam_threshold", std::to_string(50 + generation % 50));
    engine.options().setOption("dbg_logfile", generation % 2 ? "one" : "two");
    engine.options().setOption("num_rule_copies", generation % 4 ? "2" : "1");
    engine.options().setOption("enable_spamcompiler_v5", "yes");
    engine.options().reloadOptions();
    if (generation == 5) engine.initialize();
    // 120 teaches spam and -120 wanted mail, so the histories are asked to learn both kinds while
    // they are being read.
    engine.addMessage(generation % 2 ? 120 : -120, kMessage, sizeof kMessage - 1, 0);
    std::this_thread::sleep_for(soakTime() > 10s ? 1s : 100ms);
  }
  stop = true;
  // The threads use locals of this function by reference, so they must end before the counters are
  // read and go out of scope.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(mixed, 0);
  EXPECT_EQ(failed, 0);
  std::printf("%d messages scored, the slowest in %d ms\n", scored.load(), static_cast<int>(longest));
}

}  // namespace
}  // namespace Quellex
