#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "engine/base/test_folder.h"
#include "engine/rules/spam_odds.h"

namespace Quellex {
namespace {

// Two stores stand for two processes: both learn and save while others score.
TEST(HistoryThreads, NothingIsLostWhileAllGoOn) {
  constexpr int kMessages = 300;
  QXLog log;
  TestFolder folder;
  QXWordHistory first(log), second(log);
  first.init(folder.path());
  second.init(folder.path());
  std::atomic<bool> done = false;

  const auto messageOf = [](int number) {
    LearntMessage message;
    message.words.add(WordPlace::text, "common");
    message.words.add(WordPlace::text, std::to_string(number));
    return message;
  };
  std::vector<std::thread> teachers, others;
  for (QXWordHistory* history : {&first, &first, &second}) {
    teachers.emplace_back([&, history] {
      for (int i = 0; i < kMessages; ++i) history->train(messageOf(i), MessageKind::spam, 15, 100);
    });
  }
  for (QXWordHistory* history : {&first, &second}) {
    others.emplace_back([&, history] {
      while (!done) {
        history->save();
        history->reload();
      }
    });
    others.emplace_back([&, history] {
      while (!done) judgeByHistory(*history, nullptr, messageOf(7), log);
    });
  }
  for (auto& thread : teachers) thread.join();
  done = true;
  for (auto& thread : others) thread.join();

  EXPECT_TRUE(first.save());
  EXPECT_TRUE(second.save());
  EXPECT_TRUE(first.reload());
  EXPECT_TRUE(second.reload());
  for (const QXWordHistory* history : {&first, &second}) {
    EXPECT_EQ(history->totals().spam, 3 * kMessages);
    const auto message = messageOf(7);
    const auto known = history->lookUp(message).words;
    ASSERT_EQ(known.size(), 2);
    EXPECT_EQ(known[0].tally.spam, 3 * kMessages);
    EXPECT_EQ(known[1].tally.spam, 3);
    EXPECT_EQ(history->lookUp(message).places[static_cast<size_t>(WordPlace::text)].spam, 6 * kMessages);
  }
}

}  // namespace
}  // namespace Quellex
