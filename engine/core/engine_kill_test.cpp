/*
 * Kills a process at random moments while it trains, saves and loads rules, then opens the same
 * folder in the parent and checks that nothing reported as saved is missing. The child reports
 * through shared memory, and only after the work is done, so its numbers may lag behind the folder
 * but not run ahead of it. That is why the parent compares with "at least" and not for equality.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <random>
#include <thread>

#include "engine/base/result.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/rules/rule_history.h"
#include "engine/update/test_rule_files.h"
#include "platform/test_support.h"

namespace Quellex {
namespace {

constexpr char kMessage[] = "From: a@b.example\r\nSubject: offer\r\n\r\nSomething to learn from.\r\n";

// What the process that gets killed has on disk, as far as it knows.
struct Saved {
  std::atomic<int> generation = 0;  // of the rules
  std::atomic<int> trained = 0;
};

// The generation is both the version of the file and the score of rule 101, so the score read back
// tells which file was loaded.
void publishRules(const TestFolder& folder, int generation) {
  writeRuleText(folder / ("qx1.bin.full." + ruleVersion(generation)),
                ruleLine(101, generation, "a word that is long enough"));
}

int generationOf(const QXEngine& engine) {
  const RuleSnapshot rules = engine.rules();
  const QXRule* rule = rules->ruleSet.rules.find(101);
  return rule ? static_cast<int>(rule->score) : 0;
}

[[noreturn]] int workUntilKilled(const TestFolder& folder, Saved& saved) {
  QXEngine engine(folder.path());
  engine.initialize();
  for (;;) {
    engine.addMessage(120, kMessage, sizeof kMessage - 1, 0);
    // Taken before the save, so that it claims no more than the save could write.
    const int trained = engine.ruleHistory()->totals().spam;
    if (engine.ruleHistory()->save()) saved.trained = trained;
    const int next = saved.generation + 1;
    publishRules(folder, next);
    // A child killed just before this line leaves a file one generation ahead, and the next child
    // writes that generation again.
    saved.generation = next;
    engine.reloadRules(folder.path());
  }
}

TEST(EngineKilled, AFolderOpensAgainWithAllThatWasSaved) {
  const TestFolder folder;
  // The mapping is shared so that the parent sees the child's writes and keeps them after the
  // child is gone.
  void* shared = mmap(nullptr, sizeof(Saved), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(shared, MAP_FAILED);
  auto& saved = *new (shared) Saved;
  std::mt19937 random(20261214);
  for (int round = 0; round < 25; ++round) {
    {
      const int before = saved.generation;
      platform::OtherProcess worker([&] { return workUntilKilled(folder, saved); });
      // Every other kill waits until there is something to lose, however slow the machine is.
      while (round % 2 == 1 && saved.generation == before)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      // Delays run from 0 to just under 80 ms, so that kills hit different steps.
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 80'000));
    }
    QXEngine engine(folder.path());
    ASSERT_EQ(engine.initialize(), QX_OK);
    ASSERT_GE(generationOf(engine), saved.generation);
    ASSERT_GE(engine.ruleHistory()->totals().spam, saved.trained);
  }
  // With nothing trained, the comparisons above would hold trivially.
  EXPECT_GT(saved.trained, 0);
  munmap(shared, sizeof(Saved));
}

}  // namespace
}  // namespace Quellex
