#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>
#include <vector>

#include "engine/api/qxcore.h"
#include "engine/base/test_folder.h"
#include "engine/update/test_rule_files.h"

namespace {

using Quellex::TestFolder;

std::string option(void* engine, const char* name) {
  char value[100] = "";
  unsigned length = sizeof value;
  return QX_getOption(engine, name, value, &length) == QX_OK ? value : "(none)";
}

unsigned scoreOf(void* engine, const char* text) {
  unsigned score = 1000;
  EXPECT_EQ(QX_score2(engine, text, 0, &score), QX_OK);
  return score;
}

// A program's whole use of one engine: nothing that happens to the rule files disturbs
// those who score, and nothing that was learned is lost.
TEST(QxCoreThreads, RuleFilesComeAndGoWhileMailIsScoredAndLearned) {
  const TestFolder folder;
  std::ofstream(folder / "quellex.conf") << "enable_word_training = yes\n";
  const auto ruleFile = [&](int version) {
    return folder / ("qx1.bin.full." + Quellex::ruleVersion(version));
  };
  const auto publish = [&](int version, double points) {
    Quellex::writeRuleText(ruleFile(version), Quellex::ruleLine(7, points, "sesame"));
  };
  void* engine = QX_constructor("test", folder.path().c_str());
  ASSERT_EQ(QX_initialize(engine), QX_OK);

  std::atomic<bool> stop = false;
  std::atomic<int> learned = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      const std::string mail =
          "From: a@b.example\r\nSubject: plain\r\n\r\nWords of thread " + std::to_string(i);
      while (!stop) {
        void* message = QX_getMessage(engine, 0, mail.c_str(), 1);
        unsigned score = 1000;
        EXPECT_EQ(QX_score3(message, 0, &score), QX_OK);
        EXPECT_LE(score, 100u);
        EXPECT_EQ(QX_delMessage(message), QX_OK);
        EXPECT_EQ(QX_addMessage2(engine, mail.c_str(), 200, 0), QX_OK);
        ++learned;
      }
    });
  }

  const char* const probe = "From: a@b.example\r\nSubject: hello\r\n\r\nOpen sesame, says the text.\r\n";
  const struct {
    const char* what;
    std::function<void()> change;
    bool spam;
  } steps[] = {
      {"no rules", [] {}, false},
      {"a first file", [&] { publish(1, 100); }, true},
      {"a damaged one", [&] { std::ofstream(ruleFile(2)) << std::string(100, 'x'); }, true},
      {"none any more", [&] { std::filesystem::remove(ruleFile(1)); }, true},
      {"a better one", [&] { publish(3, 0); }, false},
  };
  for (const auto& step : steps) {
    step.change();
    EXPECT_EQ(QX_initialize(engine), QX_OK);
    const unsigned score = scoreOf(engine, probe);
    EXPECT_EQ(score >= 90, step.spam) << step.what << ": " << score;
  }
  EXPECT_FALSE(std::filesystem::exists(ruleFile(2)));

  stop = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(QX_destructor(engine), QX_OK);

  engine = QX_constructor("test", folder.path().c_str());
  EXPECT_EQ(QX_initialize(engine), QX_OK);
  EXPECT_EQ(option(engine, "wordtraining_totalspam"), std::to_string(learned));
  EXPECT_EQ(option(engine, "ruletraining_totalspam"), std::to_string(learned));
  QX_destructor(engine);
}

}  // namespace
