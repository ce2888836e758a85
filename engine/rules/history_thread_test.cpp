#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>
#include <vector>

#include "engine/base/test_folder.h"
#include "engine/rules/lesson_queue.h"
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

// The table grows, forgets, gives places to new words and is exchanged for the file's, under its readers.
TEST(HistoryThreads, AWordKeepsItsOwnCountsWhileOthersComeAndGo) {
  QXLog log;
  TestFolder folder;
  QXWordHistory history(log), other(log);
  history.init(folder.path());
  other.init(folder.path());
  history.setWordLimit(1500);
  LearntMessage asked;
  for (int i = 0; i < 300; ++i) asked.words.add(WordPlace::text, "wanted" + std::to_string(i));
  for (int i = 0; i < 2; ++i) history.train(asked, MessageKind::ham, 15, 0);
  for (int i = 0; i < 20'000; i += 20) asked.words.add(WordPlace::link, std::to_string(i));

  std::atomic<bool> done = false;
  const auto read = [&] {
    bool right = true;
    while (!done && right) {
      int wanted = 0;
      for (const auto& [word, tally, lastWay] : history.lookUp(asked).words) {
        wanted += word->place == WordPlace::text && tally.ham == 2 && tally.spam == 0;
        right &= word->place == WordPlace::text || (tally.ham == 0 && tally.spam <= 1);
      }
      right &= wanted == 300;
      // The pause lets lessons in, for the lock prefers readers.
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    return right;
  };
  auto first = std::async(std::launch::async, read), second = std::async(std::launch::async, read);
  for (int lesson = 0; lesson < 200; ++lesson) {
    LearntMessage spam;
    for (int i = 0; i < 100; ++i) spam.words.add(WordPlace::link, std::to_string(lesson * 100 + i));
    (lesson % 50 == 49 ? other : history).train(spam, MessageKind::spam, 15, 100);
    if (lesson % 50 != 49) continue;
    other.save();
    history.save();
  }
  done = true;
  EXPECT_TRUE(first.get());
  EXPECT_TRUE(second.get());
}

TEST(LessonQueue, NobodyWaitsForAnothersLessonAndNoneIsLost) {
  std::promise<void> begun, goOn;
  const std::future<void> hasBegun = begun.get_future(), mayGoOn = goOn.get_future();
  std::vector<int> learnt;
  LessonQueue queue([&](const LearntMessage&, MessageKind, int score) {
    if (score == 1) {
      begun.set_value();
      mayGoOn.wait();
    }
    learnt.push_back(score);
  });
  std::thread slow([&] { queue.teach({}, MessageKind::ham, 1); });
  hasBegun.wait();
  queue.teach({}, MessageKind::ham, 2);
  goOn.set_value();
  slow.join();
  queue.finish();
  EXPECT_EQ(learnt, (std::vector{1, 2}));

  // Now more lessons come at once than may wait.
  const auto teachMany = [&] {
    for (int i = 0; i < 2000; ++i) queue.teach({}, MessageKind::spam, 99);
  };
  std::vector<std::jthread> teachers;
  for (int i = 0; i < 4; ++i) teachers.emplace_back(teachMany);
  teachers.clear();
  queue.finish();
  EXPECT_EQ(learnt.size(), 8002);
}

TEST(LessonQueue, TheOnlyTeacherIsNotPutOffByTheBackground) {
  int learnt = 0;
  LessonQueue queue([&](const LearntMessage&, MessageKind, int) { ++learnt; });
  std::atomic<bool> begun = false;
  const std::jthread background([&](std::stop_token stop) {
    for (; !stop.stop_requested(); begun = true) queue.finish();
  });
  while (!begun) std::this_thread::yield();
  for (int taught = 1; taught <= 2000; ++taught) {
    queue.teach({}, MessageKind::ham, 1);
    ASSERT_EQ(learnt, taught);
  }
}

}  // namespace
}  // namespace Quellex
