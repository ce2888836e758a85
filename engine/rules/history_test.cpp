#include <gmock/gmock.h>

#include <fstream>

#include "engine/base/data_file.h"
#include "engine/base/test_folder.h"
#include "engine/base/text.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/score_offsets.h"
#include "engine/rules/spam_odds.h"
#include "engine/rules/word_history.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

LearntMessage messageOf(std::vector<std::string_view> words, std::vector<int32_t> rules = {}) {
  LearntMessage message;
  for (const auto word : words) message.words.add(WordPlace::text, word);
  message.ruleIds = std::move(rules);
  return message;
}

std::vector<int32_t> countsOf(const QXWordHistory& history, std::string_view word) {
  const auto message = messageOf({word});
  const auto found = history.lookUp(message);
  if (found.words.empty()) return {};
  return {static_cast<int32_t>(found.words[0].tally.ham), static_cast<int32_t>(found.words[0].tally.spam)};
}

// Those that speak for a kind.
int64_t tellingWords(const QXWordHistory& history, const LearntMessage& message) {
  const auto known = history.lookUp(message).words;
  return std::ranges::count_if(known, [](const auto& word) { return word.tally.ham + word.tally.spam > 0; });
}

LearntMessage receiptOf(std::string from, std::vector<std::string_view> words,
                        std::vector<int32_t> rules = {}) {
  LearntMessage message = messageOf(std::move(words), std::move(rules));
  message.sort = MailSort::html;
  message.from = std::move(from);
  return message;
}

size_t sendersOf(const QXWordHistory& history, MailSort sort) {
  LearntMessage message;
  message.sort = sort;
  return history.familiarity(message).senders;
}

// How much was learnt of all words of texts together: from ham, from spam, and from ham with HTML.
std::vector<double> sumsOf(const QXWordHistory& history) {
  const Tally sums = history.lookUp(receiptOf("", {})).places[static_cast<size_t>(WordPlace::text)];
  return {sums.ham, sums.spam, sums.hamOfSort};
}

class History : public testing::Test {
 protected:
  QXLog log_;
  TestFolder folder_;
};

TEST_F(History, CountsByWeightAndStrength) {
  QXWordHistory words(log_);
  ASSERT_TRUE(words.init(folder_.path()));
  EXPECT_FALSE(words.train(messageOf({"x"}), MessageKind::spam, 15, 50));
  EXPECT_FALSE(words.train(messageOf({"x"}), MessageKind::spam, 0, 100));
  EXPECT_THAT(countsOf(words, "x"), IsEmpty());

  EXPECT_TRUE(words.train(messageOf({"x", "x", "y"}), MessageKind::spam, 15, 100));
  EXPECT_TRUE(words.train(messageOf({"x"}), MessageKind::ham, 15, 0));
  EXPECT_THAT(countsOf(words, "x"), ElementsAre(1, 1));
  EXPECT_THAT(countsOf(words, "y"), ElementsAre(0, 1));

  EXPECT_TRUE(words.isTrained(1));
  EXPECT_FALSE(words.isTrained(2));
  // Fifteen messages that the engine judged alone count as one.
  for (const MessageKind kind : {MessageKind::spam, MessageKind::ham}) {
    for (int i = 0; i < 15; ++i) words.train(messageOf({"z"}), kind, 1, kind == MessageKind::spam ? 99 : 1);
  }
  EXPECT_TRUE(words.isTrained(2));
}

// What the engine learns alone counts as the same part for both kinds. Else a new server on the way, which
// all mail names, would speak for spam.
TEST_F(History, CountsItsOwnLessonsInEqualMeasure) {
  QXWordHistory words(log_);
  for (int i = 0; i < 20; ++i) {
    words.train(messageOf({"offer"}), MessageKind::spam, 15, 100);
    words.train(messageOf({"minutes"}), MessageKind::ham, 15, 0);
  }
  const auto learnAlone = [&](MessageKind kind, int times) {
    for (int i = 0; i < times; ++i)
      words.train(messageOf({"new"}), kind, 1, kind == MessageKind::spam ? 99 : 1);
  };
  learnAlone(MessageKind::spam, 3000);
  EXPECT_THAT(countsOf(words, "new"), ElementsAre(0, 0));
  learnAlone(MessageKind::ham, 30);
  EXPECT_THAT(countsOf(words, "new"), ElementsAre(2, 2));
  learnAlone(MessageKind::ham, 3000);
  EXPECT_THAT(countsOf(words, "new"), ElementsAre(6, 6));  // at most three tenths of what a person taught
  EXPECT_THAT(countsOf(words, "offer"), ElementsAre(0, 20));
}

TEST_F(History, CountsThatReachTheirLimitStayInLineWithTheirSums) {
  QXWordHistory first(log_), second(log_);
  ASSERT_TRUE(first.init(folder_.path()));
  for (int i = 0; i < 3000; ++i) first.train(receiptOf("shop@example.org", {"a"}), MessageKind::ham, 15, 0);
  ASSERT_TRUE(first.save() && second.init(folder_.path()));
  second.train(receiptOf("shop@example.org", {"a", "b"}), MessageKind::ham, 15, 0);
  ASSERT_TRUE(second.save() && first.reload());
  for (const QXWordHistory* history : {&first, &second}) {
    const auto known = history->lookUp(receiptOf("", {"a"}));
    EXPECT_EQ(known.words[0].tally.ham, 3001);
    EXPECT_EQ(known.words[0].tally.hamOfSort, 2184);
    EXPECT_THAT(sumsOf(*history), ElementsAre(3002, 0, testing::DoubleNear(2185, 1)));
  }
}

// All mail that arrives names the receiver's server, but not the wanted mail from before he moved there.
TEST_F(History, TheReceiversServerDoesNotSpeakForSpam) {
  QXWordHistory words(log_);
  LearntMessage spam;
  spam.words.add(WordPlace::relay, "mx.example.org");
  spam.words.add(WordPlace::text, "offer");
  for (int i = 0; i < 20; ++i) {
    words.train(spam, MessageKind::spam, 15, 100);
    words.train(messageOf({"lunch"}), MessageKind::ham, 15, 0);
  }
  const auto known = words.lookUp(spam);
  ASSERT_EQ(known.words.size(), 1);
  EXPECT_EQ(spam.words.text(*known.words[0].word), "text:offer");
}

TEST_F(History, TwoProcessesTrainOneFolder) {
  QXWordHistory first(log_), second(log_);
  ASSERT_TRUE(first.init(folder_.path()));
  ASSERT_TRUE(second.init(folder_.path()));
  first.train(messageOf({"a", "both"}), MessageKind::spam, 15, 100);
  second.train(messageOf({"b", "both"}), MessageKind::ham, 15, 0);
  ASSERT_TRUE(first.save());
  ASSERT_TRUE(second.save());
  ASSERT_TRUE(first.reload());
  for (const QXWordHistory* history : {&first, &second}) {
    EXPECT_THAT(countsOf(*history, "a"), ElementsAre(0, 1));
    EXPECT_THAT(countsOf(*history, "b"), ElementsAre(1, 0));
    EXPECT_THAT(countsOf(*history, "both"), ElementsAre(1, 1));
    EXPECT_EQ(history->totals().ham + history->totals().spam, 2);
  }
  // Nothing is counted twice by saving again.
  first.train(messageOf({"a"}), MessageKind::spam, 15, 100);
  ASSERT_TRUE(first.save());
  ASSERT_TRUE(first.save());
  QXWordHistory third(log_);
  ASSERT_TRUE(third.init(folder_.path()));
  EXPECT_THAT(countsOf(third, "a"), ElementsAre(0, 2));
}

TEST_F(History, KeepsWhatCouldNotBeSaved) {
  const std::string missing = folder_ / "later";
  QXWordHistory words(log_);
  ASSERT_TRUE(words.init(missing));
  words.train(messageOf({"x"}), MessageKind::spam, 15, 100);
  EXPECT_FALSE(words.save());
  std::filesystem::create_directory(missing);
  EXPECT_TRUE(words.save());
  QXWordHistory other(log_);
  other.init(missing);
  EXPECT_THAT(countsOf(other, "x"), ElementsAre(0, 1));
}

// Whatever happens to the file, an alarm names it and it is kept. A program that knows its words writes them
// anew, one that doesn't begins another store.
TEST_F(History, ABadFileIsKeptAndItsWordsAreWrittenAnew) {
  const std::string file = folder_ / "qxwh.bin.full";
  std::vector<std::string> alarms;
  log_.setAlarmListener([&](const std::string& text) { alarms.push_back(text); });
  const std::pair<const char*, std::function<void()>> mishaps[] = {
      {"a changed bit",
       [&] {
         std::string bytes = readFile(file).value();
         bytes[bytes.size() / 2] ^= 1;
         std::ofstream(file) << bytes;
       }},
      {"cut to nothing", [&] { std::filesystem::resize_file(file, 0); }},
      {"a folder in its place",
       [&] {
         std::filesystem::remove(file);
         std::filesystem::create_directory(file);
       }},
  };
  LearntMessage lesson = messageOf({"x"});
  lesson.lesson = 7;
  for (const auto& [what, strike] : mishaps) {
    std::filesystem::remove_all(folder_.path());
    std::filesystem::create_directory(folder_.path());
    alarms.clear();
    QXWordHistory running(log_);
    ASSERT_TRUE(running.init(folder_.path())) << what;
    running.train(lesson, MessageKind::spam, 15, 100);
    EXPECT_FALSE(running.lessons().isLost()) << what;
    ASSERT_TRUE(running.save()) << what;

    strike();
    QXWordHistory stranger(log_);
    EXPECT_FALSE(stranger.init(folder_.path())) << what;
    EXPECT_THAT(alarms, ElementsAre(testing::HasSubstr(file + ".damaged"))) << what;
    EXPECT_TRUE(std::filesystem::exists(file + ".damaged")) << what;
    EXPECT_TRUE(stranger.lessons().isLost() && !stranger.lessons().holdsLesson(7)) << what;

    running.keepUp();
    ASSERT_TRUE(stranger.reload()) << what;
    EXPECT_THAT(countsOf(stranger, "x"), ElementsAre(0, 1)) << what;
    EXPECT_TRUE(!stranger.lessons().isLost() && stranger.lessons().holdsLesson(7)) << what;

    strike();
    ASSERT_TRUE(running.save()) << what;
    EXPECT_EQ(alarms.size(), 2u) << what;
    QXWordHistory later(log_);
    ASSERT_TRUE(later.init(folder_.path())) << what;
    EXPECT_THAT(countsOf(later, "x"), ElementsAre(0, 1)) << what;
  }
}

// A program that has not seen the loss yet saves its next lessons into the new store. What was in the old one
// stays away.
TEST_F(History, AStoreThatWasBegunAnewTakesTheOldOnesPlace) {
  QXWordHistory old(log_), anew(log_);
  ASSERT_TRUE(old.init(folder_.path()));
  LearntMessage lesson = messageOf({"old"});
  lesson.lesson = 7;
  old.train(lesson, MessageKind::spam, 15, 100);
  ASSERT_TRUE(old.save());
  std::filesystem::remove(folder_ / "qxwh.bin.full");
  ASSERT_TRUE(anew.init(folder_.path()));
  anew.train(messageOf({"new"}), MessageKind::spam, 15, 100);
  ASSERT_TRUE(anew.save());
  old.train(messageOf({"later"}), MessageKind::spam, 15, 100);
  ASSERT_TRUE(old.save());
  EXPECT_THAT(countsOf(old, "old"), IsEmpty());
  EXPECT_FALSE(old.lessons().holdsLesson(7));
  EXPECT_EQ(old.totals().spam, 2);
}

// The lesson is still known when another program, which was not taught it, has written the file in between.
TEST_F(History, ALessonCountsOnceAndIsSavedWithItsWords) {
  LearntMessage lesson = messageOf({"x"});
  lesson.lesson = 0xFEDCBA9876543210;
  QXWordHistory words(log_), daemon(log_);
  ASSERT_TRUE(words.init(folder_.path()) && daemon.init(folder_.path()));
  for (int i = 0; i < 3; ++i) words.train(lesson, MessageKind::spam, 15, 100);
  ASSERT_TRUE(words.save() && daemon.reload());
  daemon.train(messageOf({"y"}), MessageKind::spam, 15, 100);
  ASSERT_TRUE(daemon.save() && words.reload());
  words.train(lesson, MessageKind::spam, 15, 100);
  EXPECT_EQ(words.totals().spam, 2);

  words.lessons().setLesson(lesson.lesson, false);
  ASSERT_TRUE(words.save() && daemon.reload());
  EXPECT_FALSE(daemon.lessons().holdsLesson(lesson.lesson));
  daemon.train(lesson, MessageKind::spam, 15, 100);
  EXPECT_EQ(daemon.totals().spam, 3);
}

TEST_F(History, AStoreOfAnOlderReleaseIsKnownByItsNumber) {
  ASSERT_TRUE(writeStoreFile(folder_ / "qxrh.bin.full",
                             [](const TextSink& sink) { sink("a:0:{}\nidentity 00000000000000ab"); }));
  QXRuleHistory rules(log_);
  ASSERT_TRUE(rules.init(folder_.path()));
  rules.lessons().setLesson(5, true);
  ASSERT_TRUE(rules.save());
  QXRuleHistory later(log_);
  ASSERT_TRUE(later.init(folder_.path()));
  for (const LessonKey lesson : {0xab, 5}) EXPECT_TRUE(later.lessons().holdsLesson(lesson)) << lesson;
  EXPECT_FALSE(later.lessons().holdsLesson(TakenLessons::kOldestStore));
}

TEST_F(History, ForgetsWhatNoFileCouldHold) {
  constexpr size_t kMostBytes = 1 << 20;
  WordTable table;
  for (int i = 0; i < 5000; ++i) {
    table.add(messageOf({std::string(i % 7 * 100, 'x') + std::to_string(i)}).words, {15, 0}, i);
    table.trim(1'000'000, kMostBytes);
  }
  size_t written = 0;
  WordTable::Snapshot(table).write([&](std::string_view piece) { written += piece.size(); });
  EXPECT_LT(written, kMostBytes);
  EXPECT_GT(written, kMostBytes / 3);
  EXPECT_NE(WordTable::Reader(table).find(WordSet::hash("text:" + std::string(100, 'x') + "4999")), nullptr);
}

TEST_F(History, ForgetsWordsSeenOnceFirst) {
  WordTable table;
  const auto count = [&](const char* word, int32_t spam, int32_t time) {
    table.add(messageOf({word}).words, {0, spam}, time);
  };
  count("old twice", 30, 1);
  for (int i = 0; i < 18; ++i) count(std::to_string(i).c_str(), 15, 10 + i);
  count("half", 8, 5);
  table.trim(20);
  EXPECT_EQ(table.size(), 20);
  count("one more", 15, 40);
  table.trim(20);
  EXPECT_EQ(table.size(), 18);
  const auto has = [&](const char* word) {
    return WordTable::Reader(table).find(WordSet::hash("text:" + std::string(word))) != nullptr;
  };
  EXPECT_TRUE(has("old twice") && has("17") && has("one more") && has("2"));
  EXPECT_FALSE(has("half") || has("0") || has("1"));
}

TEST_F(History, WhatAClockThatWasAheadHasDatedGoesInItsTurn) {
  constexpr int kLimit = 1000;
  constexpr int32_t kYearsAhead = 100'000'000;
  WordTable ahead;
  for (int i = 0; i < kLimit; ++i)
    ahead.add(messageOf({"old " + std::to_string(i)}).words, {15}, kYearsAhead);
  ASSERT_TRUE(writeStoreFile(folder_ / "qxwh.bin.full",
                             [&](const TextSink& sink) { WordTable::Snapshot(ahead).write(sink); }));
  QXWordHistory words(log_);
  words.setWordLimit(kLimit);
  ASSERT_TRUE(words.init(folder_.path()));
  for (int i = 0; i < kLimit; ++i)
    words.train(messageOf({"new " + std::to_string(i)}), MessageKind::ham, 15, 0);
  EXPECT_THAT(countsOf(words, "old 999"), IsEmpty());
  EXPECT_THAT(countsOf(words, "new 500"), ElementsAre(1, 0));

  ASSERT_TRUE(writeStoreFile(folder_ / "qxso.bin.full", [](const TextSink& sink) {
    sink(R"(a:2:{s:1:"a";a:2:{i:0;i:200;i:1;i:100000000;}s:1:"b";a:2:{i:0;i:200;i:1;i:100000000;}})");
  }));
  QXScoreOffsets offsets(folder_.path(), log_);
  offsets.setMaxScoreOffsets(2);
  LearntMessage message;
  for (const char* fingerprint : {"c", "d", "e", "f"}) {
    message.fingerprint = fingerprint;
    offsets.train(200, message, 0);
  }
  EXPECT_EQ(offsets.getMessageOffset(message), 200);
}

TEST_F(History, ForgetsNothingTaughtForWhatItLearnsAlone) {
  constexpr int kLimit = 1000, kTaught = 980;
  QXWordHistory words(log_), other(log_);
  const auto learnAlone = [](QXWordHistory& history, int first) {
    for (int i = first; i < first + 3000; i += 10) {
      LearntMessage flood = messageOf({"taught 7"});
      for (int word = i; word < i + 10; ++word) flood.words.add(WordPlace::text, std::to_string(word));
      for (int times = 0; times < 20; ++times) history.train(flood, MessageKind::spam, 1, 99);
    }
  };
  for (QXWordHistory* history : {&words, &other}) {
    history->setWordLimit(kLimit);
    ASSERT_TRUE(history->init(folder_.path()));
  }
  learnAlone(words, 0);
  for (int i = 0; i < kTaught; ++i) {
    const int score = i % 2 ? 0 : 30;  // a lesson that counts for less is one, too
    words.train(messageOf({"taught " + std::to_string(i)}), MessageKind::ham, 15, score);
  }
  learnAlone(words, 3000);
  ASSERT_TRUE(words.save() && other.reload());
  learnAlone(other, 6000);
  ASSERT_TRUE(other.save() && words.reload());
  for (const QXWordHistory* history : {&words, &other}) {
    for (int i = 0; i < kTaught; ++i)
      ASSERT_FALSE(countsOf(*history, "taught " + std::to_string(i)).empty()) << i;
  }
  EXPECT_FALSE(countsOf(other, "8999").empty());
  EXPECT_TRUE(countsOf(other, "3000").empty());
}

TEST_F(History, ATinyLimitIsASlip) {
  std::vector<std::string> alarms;
  log_.setAlarmListener([&](const std::string& text) { alarms.push_back(text); });
  QXWordHistory words(log_);
  words.train(messageOf({"a", "b", "c"}), MessageKind::ham, 15, 0);
  for (const int32_t limit : {1, 1, 0}) {
    words.setWordLimit(limit);
    words.train(messageOf({"d"}), MessageKind::spam, 15, 100);
    EXPECT_THAT(countsOf(words, "a"), ElementsAre(1, 0));
  }
  EXPECT_THAT(alarms, ElementsAre(testing::HasSubstr("max_word_entries = 1 "),
                                  testing::HasSubstr("max_word_entries = 0 ")));
}

// The table chooses by a sample of its words which of them are the oldest, and that may be unlike the rest.
TEST_F(History, ForgetsTheOldestOfManyWhereverTheyLie) {
  for (const int oldEvery : {7, 61}) {
    WordTable table;
    const auto isOld = [&](int word) { return word % oldEvery == 0; };
    for (int i = 0; i < 5001; ++i) table.add(messageOf({std::to_string(i)}).words, {15}, isOld(i) ? 1 : 2);
    table.trim(5000);
    ASSERT_EQ(table.size(), 4500);
    int youngToGo = std::max(501 - (5000 / oldEvery + 1), 0), oldToGo = 501 - youngToGo;
    for (int i = 0; i < 5001; ++i) {
      const bool goes = (isOld(i) ? oldToGo : youngToGo)-- > 0;
      ASSERT_EQ(!WordTable::Reader(table).find(WordSet::hash("text:" + std::to_string(i))), goes) << i;
    }
  }
}

TEST_F(History, WordsMayComeAndGoWhileTheyAreSaved) {
  WordTable table, file;
  table.add(messageOf({"gone", "back"}).words, {30}, 1);
  const WordTable::Snapshot saved(table);
  table.trim(0);
  table.add(messageOf({"new", "back"}).words, {15}, 2);
  table.forgetSaved(saved);
  file.addUnsaved(table);
  ASSERT_EQ(file.size(), 1);  // and nothing is taken off "back", which went and came anew
  EXPECT_EQ(WordTable::Reader(file).find(WordSet::hash("text:new"))->counts.all(WordTable::kHam), 15);
}

TEST_F(History, TheTextOfATableMayArriveInAnyPieces) {
  WordTable table;
  for (int i = 0; i < 100; ++i) {
    table.add(messageOf({"common", "}" + std::to_string(i)}).words, {15, 0, i % 2 * 15}, 29'000'000 + i);
    table.trim(20);
  }
  table.add(messageOf({"common", "alone"}).words, {0, 0, 0, 0, 0, 1}, 29'000'100);
  table.addSender(receiptOf("shop@example.org", {}));
  const auto textOf = [](const WordTable& words) {
    std::string text;
    WordTable::Snapshot(words).write([&](std::string_view piece) { text += piece; });
    return text;
  };
  const std::string text = textOf(table);
  EXPECT_THAT(text,
              testing::HasSubstr(R"(s:8:"text:}98";a:3:{i:0;i:15;i:1;i:0;i:2;i:29000098;}s:8:"text:}99")"));

  WordTable again;
  ASSERT_TRUE(again.read([&](const TextSink& sink) {
    for (const char& byte : text) sink({&byte, 1});
    return true;
  }));
  EXPECT_EQ(textOf(again), text);
  for (size_t length = 0; length < text.size(); ++length)
    ASSERT_FALSE(WordTable().read(sourceOf(std::string_view(text).substr(0, length)))) << length;
}

TEST_F(History, RulesByTheThirdOfTheScore) {
  QXRuleHistory rules(log_);
  ASSERT_TRUE(rules.init(folder_.path()));
  rules.train(messageOf({}, {7}), MessageKind::ham, 15, 0);
  rules.train(messageOf({}, {7}), MessageKind::spam, 15, 100);
  rules.train(messageOf({}, {7}), MessageKind::spam, 15, 60);
  rules.train(messageOf({}, {}), MessageKind::spam, 15, 100);
  ASSERT_TRUE(rules.save());
  QXRuleHistory again(log_);
  ASSERT_TRUE(again.init(folder_.path()));
  EXPECT_THAT(again.find(7).value(), ElementsAre(15, 0, 0, 0, 3, 15, 33, 15));
  EXPECT_FALSE(again.find(8));
  EXPECT_FALSE(again.hits(8));
  EXPECT_EQ(again.hits(7)->ham, 1);
  EXPECT_EQ(again.hits(7)->spam, 1);
}

TEST_F(History, OffsetsReplaceAndAddUp) {
  QXScoreOffsets offsets(folder_.path(), log_), other(folder_.path(), log_);
  LearntMessage message;
  message.fingerprint = "f1";
  message.recipients = {"Ann@example.org"};
  offsets.train(200, message, 1);
  offsets.train(-100, message, 1);
  EXPECT_EQ(offsets.getMessageOffset(message), -100);
  EXPECT_EQ(offsets.getAddressOffset("ann@example.org"), 2);

  offsets.addresses().addSpamAddrFrom("ann@example.org", 2'000'000'000, 0);
  offsets.addresses().addSpamAddrFrom("ann@example.org", -2'000'000'000, 0);
  EXPECT_EQ(offsets.addresses().getSpamAddrFrom("ann@example.org"), -2'000'000'000);
  offsets.addresses().addSpamAddrFrom("ann@example.org", 3, 0);
  other.addresses().addSpamAddrFrom("ANN@example.org", 4, 1);
  EXPECT_EQ(offsets.addresses().getSpamAddrFrom("ann@example.org"), 3);
  EXPECT_EQ(offsets.saveScoreOffsets(), 0);
  EXPECT_EQ(other.saveScoreOffsets(), 0);
  other.keepUp();
  EXPECT_EQ(other.addresses().getSpamAddrFrom("ann@example.org"), 7);
  EXPECT_EQ(other.getMessageOffset(message), -100);

  other.deleteAddress("ann@example.org");
  other.deleteMessage(message);
  EXPECT_EQ(other.getAddressOffset("ann@example.org"), 0);
  EXPECT_EQ(other.getMessageOffset(message), 0);
}

TEST_F(History, BlendsWithEarlierScores) {
  QXAddressScores scores(log_);
  EXPECT_EQ(scores.lookup("ann@example.org", 80), 80);
  const int second = scores.lookup("ann@example.org", 20);
  EXPECT_GT(second, 20);
  EXPECT_LT(second, 50);
  EXPECT_EQ(scores.lookup("bob@example.org", 20), 20);
  scores.lookup("example.org", 99);
  EXPECT_GT(scores.lookup("carol@example.org", 20), 20);
  EXPECT_EQ(scores.lookup("dan@example.com", 0), 0);
}

TEST_F(History, SumsAndSendersSurviveSavingAndMerging) {
  QXWordHistory first(log_), second(log_), third(log_);
  first.init(folder_.path());
  second.init(folder_.path());
  LearntMessage withLink = receiptOf("shop@example.org", {"a", "b"});
  withLink.words.add(WordPlace::link, "example.org");
  first.train(withLink, MessageKind::ham, 15, 0);
  second.train(receiptOf("bank@example.org", {"b"}), MessageKind::ham, 15, 0);
  second.train(messageOf({"b"}), MessageKind::ham, 15, 0);
  second.train(receiptOf("spam@example.org", {"b", "c"}), MessageKind::spam, 15, 100);
  ASSERT_TRUE(first.save() && second.save() && first.reload() && third.init(folder_.path()));
  for (const QXWordHistory* history : {&first, &second, &third}) {
    EXPECT_THAT(sumsOf(*history), ElementsAre(4, 2, 3));
    EXPECT_EQ(sendersOf(*history, MailSort::html), 2);
  }
}

TEST_F(History, CountsOnlySendersThatAPersonSorted) {
  QXWordHistory words(log_);
  LearntMessage letter = receiptOf("ann@example.org", {});
  letter.sort = MailSort::plain;
  words.train(letter, MessageKind::ham, 15, 0);
  words.train(letter, MessageKind::ham, 15, 0);
  words.train(receiptOf("alone@example.org", {}), MessageKind::ham, 1, 1);
  EXPECT_EQ(sendersOf(words, MailSort::plain), 1);
  EXPECT_EQ(sendersOf(words, MailSort::html), 0);
  words.train(receiptOf("ann@example.org", {}), MessageKind::ham, 15, 0);
  EXPECT_EQ(sendersOf(words, MailSort::plain), 1);  // Ann writes plain mail and HTML, and is one sender
  for (int i = 0; i < 30; ++i) words.train(receiptOf(std::to_string(i), {}), MessageKind::ham, 15, 0);
  EXPECT_EQ(sendersOf(words, MailSort::plain), 8);  // only 7 senders of HTML stand for plain mail, too
  EXPECT_EQ(sendersOf(words, MailSort::html), 20);
  EXPECT_EQ(sendersOf(words, MailSort::conversation), 0);
  EXPECT_EQ(sendersOf(words, MailSort::draft),
            0);  // who writes to a person says nothing of his own letters
}

// One letter from a list says nothing of the others who write there.
TEST_F(History, AListIsKnownByThoseWhoWriteToIt) {
  QXWordHistory words(log_), again(log_);
  ASSERT_TRUE(words.init(folder_.path()));
  LearntMessage letter = messageOf({"lunch"});
  letter.list = "<ours.example.org>";
  const auto shareAfter = [&](int writers) {
    for (int i = 0; i < writers; ++i) {
      letter.from = std::to_string(i) + "@example.org";
      words.train(letter, MessageKind::ham, 15, 0);
    }
    return words.familiarity(letter).share();
  };
  EXPECT_EQ(shareAfter(1), 0);
  EXPECT_LT(shareAfter(3), 0.3);
  EXPECT_EQ(shareAfter(10), 1);
  ASSERT_TRUE(words.save() && again.init(folder_.path()));
  EXPECT_EQ(again.familiarity(letter).share(), 1);
}

// What came by a way that names itself in these places of the header.
LearntMessage by(const std::string& way, std::string_view text,
                 std::initializer_list<WordPlace> places = {WordPlace::sender, WordPlace::field}) {
  LearntMessage message = messageOf({});
  for (const WordPlace place : places) {
    message.words.add(place, way);
    message.words.add(place, "service@" + way);
  }
  for (const std::string_view phrase : splitViews(text, ",")) message.words.add(WordPlace::pair, phrase);
  return message;
}

// A website's form, a list or a marketplace adds words of its own to what everybody writes there. Spam that
// came through it must not make them mark the others.
TEST_F(History, SpamSaysNothingOfWhatHandedItOn) {
  QXWordHistory words(log_), again(log_);
  ASSERT_TRUE(words.init(folder_.path()));
  const std::string tips[] = {"never pay,before you,have seen", "meet in,a public,place",
                              "ask for,a receipt"};
  const auto withTips = [&](const std::string& way, const std::string& text, int first) {
    return by(way, text + "," + tips[first % 3] + "," + tips[(first + 1) % 3]);
  };
  const auto spam = [&](const std::string& way, int number) {
    words.train(withTips(way, "buy this," + std::to_string(number), number), MessageKind::spam, 15, 100);
  };
  const auto marks = [&](const QXWordHistory& history, const std::string& way) {
    int marked = 0;
    for (int i = 0; i < 3; ++i) marked += tellingWords(history, withTips(way, "is it,still there", i)) > 0;
    return marked;
  };
  for (int i = 0; i < 4; ++i) spam("ours", i);
  EXPECT_EQ(marks(words, "ours"), 0);
  EXPECT_GT(tellingWords(words, withTips("ours", "buy this,3", 3)), 5);  // that spam again
  ASSERT_TRUE(words.save() && again.init(folder_.path()));
  EXPECT_EQ(marks(again, "ours"), 0);

  // Who has sent much spam and nothing else is a spammer, until one wanted mail vouches for him.
  for (int i = 0; i < 15; ++i) spam("shop.example", i);
  EXPECT_EQ(marks(words, "shop.example"), 3);
  words.train(by("shop.example", "your order"), MessageKind::ham, 15, 0);
  EXPECT_EQ(marks(words, "shop.example"), 0);

  // Most people sort more wanted mail than spam. One letter that is rescued then weighs little.
  LearntMessage letter = messageOf({"hello"});
  letter.words.add(WordPlace::field, "from");
  for (int i = 0; i < 80; ++i) words.train(letter, MessageKind::ham, 15, 0);
  for (int i = 0; i < 4; ++i) spam("other", i);
  words.train(withTips("other", "your order", 0), MessageKind::ham, 15, 0);
  EXPECT_EQ(marks(words, "other"), 0);
}

// A new provider writes into the header of all mail. What spam says is spam all the same.
TEST_F(History, SpamSaysNothingOfTheReadersProvider) {
  QXWordHistory words(log_);
  const auto at = [](const std::string& provider, const std::string& from, std::string_view text,
                     bool namesReader = true) {
    LearntMessage message = by(provider, text, {WordPlace::field});
    for (const char* field : {"-filter", "-session", "-scan"})
      message.words.add(WordPlace::field, provider + field);
    message.words.add(WordPlace::sender, from);
    if (namesReader) message.words.add(WordPlace::recipient, "ann@" + provider);
    return message;
  };
  for (int i = 0; i < 40; ++i) {
    const LearntMessage spam = at(i < 20 ? "old" : "new", std::to_string(i) + ".example",
                                  i < 39 ? "cheap pills" : "hot stocks", i % 4 > 0);
    words.train(spam, MessageKind::spam, 15, 100);
  }
  EXPECT_EQ(tellingWords(words, at("new", "home.example", "see you")), 0);
  EXPECT_EQ(tellingWords(words, at("new", "other.example", "cheap pills,today")), 1);
  // The last one may name nobody, too.
  words.train(at("new", "x.example", "hot stocks", false), MessageKind::spam, 15, 100);
  EXPECT_EQ(tellingWords(words, at("new", "home.example", "see you", false)), 0);
  // Who forwards from a second address may add just two fields.
  const auto forwarded = [](std::string_view text) {
    return by("old.example", text, {WordPlace::recipient, WordPlace::field});
  };
  words.train(forwarded("cheap watches"), MessageKind::spam, 15, 100);
  EXPECT_EQ(tellingWords(words, forwarded("see you")), 0);
}

// What a person sent himself teaches no headers. It must not make a way of what all mail has.
TEST_F(History, SentLettersHideNoSpam) {
  QXWordHistory words(log_);
  const auto mail = [](int sender, std::string_view text) {
    LearntMessage message = by("x", text, {WordPlace::field});
    for (const char* field : {"from", "to", "date"}) message.words.add(WordPlace::field, field);
    message.words.add(WordPlace::sender, std::to_string(sender) + ".example");
    return message;
  };
  for (int i = 0; i < 10; ++i) words.train(mail(i, "see you"), MessageKind::ham, 15, 0);
  for (int i = 0; i < 15; ++i) words.train(mail(100 + i, "cheap pills"), MessageKind::spam, 15, 100);
  const LearntMessage spam = mail(200, "cheap pills,today");
  const int64_t before = tellingWords(words, spam);
  for (int i = 0; i < 100; ++i) words.train(messageOf({"hello"}), MessageKind::ham, 15, 0);
  EXPECT_EQ(tellingWords(words, spam), before);
}

// A list soon has had more spams than most words that spam uses.
TEST_F(History, MuchSpamSpeaksAgainstASpammersListAndNoOther) {
  QXWordHistory words(log_);
  const auto through = [](const std::string& list, const std::string& domain, const std::string& text) {
    LearntMessage message = by(list, list + "," + text);
    message.list = list;
    message.words.add(WordPlace::sender, domain);
    message.words.add(WordPlace::pair, "from " + domain);
    return message;
  };
  for (int i = 0; i < 20; ++i) {
    const std::string text = "hot offer " + std::to_string(i % 10);
    words.train(through("ours", std::to_string(i) + ".example", text), MessageKind::spam, 15, 100);
    words.train(through("offers", "shop.example", "our " + text), MessageKind::spam, 15, 100);
  }
  EXPECT_EQ(tellingWords(words, through("ours", "home.example", "see you")), 0);
  // The domain in two places, and the offer.
  EXPECT_EQ(tellingWords(words, through("ours", "19.example", "hot offer 9,see you")), 3);
  EXPECT_EQ(tellingWords(words, through("offers", "shop.example", "see you")), 7);
}

// New software adds fields to all that comes through a list. They say nothing, but a spammer's own still do
// where wanted mail has shown what the list writes.
TEST_F(History, AListMayChangeItsSoftware) {
  const auto through = [](std::initializer_list<const char*> programs, const std::string& from,
                          std::string_view text) {
    LearntMessage message = by("ours", text);
    message.list = "ours";
    message.words.add(WordPlace::field, "list", message.list);
    message.words.add(WordPlace::sender, from);
    for (const std::string program : programs) {
      for (const char* field : {"-id", "-version", "-session", "-options"})
        message.words.add(WordPlace::field, program + field);
    }
    return message;
  };
  for (const int wanted : {10, 0}) {
    QXWordHistory words(log_);
    for (int i = 0; i < wanted; ++i)
      words.train(through({"old"}, std::to_string(i) + ".example", "see you"), MessageKind::ham, 15, 0);
    for (int i = 0; i < 20; ++i) {
      const std::string from = std::to_string(100 + i) + ".example";
      words.train(through({"new"}, from, "hot offer"), MessageKind::spam, 15, 100);
    }
    for (int i = 0; i < 5; ++i) {
      const std::string from = std::to_string(200 + i) + ".example";
      words.train(through({"new", "bulk"}, from, "cheap pills"), MessageKind::spam, 15, 100);
    }
    const int64_t ofList = tellingWords(words, through({}, "home.example", "see"));
    EXPECT_EQ(tellingWords(words, through({"new"}, "home.example", "see")), ofList) << wanted;
    EXPECT_EQ(tellingWords(words, through({"new", "bulk"}, "home.example", "see")),
              ofList + (wanted > 0 ? 4 : 0));
  }
}

TEST_F(History, ReadsAFileWithoutSortsAndSenders) {
  gzbf file;
  ASSERT_TRUE(file.openWrite(folder_ / "qxwh.bin.full", {.digest = true}));
  file.write(
      R"(a:3:{s:3:"ham";i:30;s:4:"spam";i:15;s:5:"words";a:1:{s:6:"text:x";a:3:{i:0;i:30;i:1;i:15;i:2;i:7;}}})");
  ASSERT_TRUE(file.close());
  QXWordHistory words(log_);
  ASSERT_TRUE(words.init(folder_.path()));
  EXPECT_TRUE(words.lessons().holdsLesson(TakenLessons::kOldestStore));
  EXPECT_THAT(countsOf(words, "x"), ElementsAre(2, 1));
  EXPECT_THAT(sumsOf(words), ElementsAre(2, 1, 0));
}

// What an older release has learnt must not turn on a list that it spared.
TEST_F(History, AnOlderFileMarksNoList) {
  LearntMessage letter = by("l", "footer");
  std::string words;
  for (const auto& word : letter.words.words()) {
    const std::string text(letter.words.text(word));
    words += "s:" + std::to_string(text.size()) + ":\"" + text + "\";a:3:{i:0;i:0;i:1;i:300;i:2;i:7;}";
  }
  const std::string file = "a:3:{s:3:\"ham\";i:1500;s:4:\"spam\";i:1500;s:5:\"words\";a:4:{" + words + "}}";
  ASSERT_TRUE(writeStoreFile(folder_ / "qxwh.bin.full", [&](const TextSink& sink) { sink(file); }));
  QXWordHistory history(log_);
  ASSERT_TRUE(history.init(folder_.path()));
  EXPECT_EQ(tellingWords(history, letter), 5);
  letter.words.add(WordPlace::pair, "see you");
  letter.words.add(WordPlace::sender, "home.example");
  letter.list = "l";
  EXPECT_EQ(tellingWords(history, letter), 0);
}

// The last release took what the reader's provider found for a trait of the build.
TEST_F(History, AnOlderFileTellsWhatTheProviderFound) {
  const std::string file = R"(a:3:{s:3:"ham";i:150;s:4:"spam";i:150;s:5:"words";a:3:{)"
                           R"(s:14:"build:spf_pass";a:3:{i:0;i:150;i:1;i:0;i:2;i:7;})"
                           R"(s:16:"build:dmarc_fail";a:3:{i:0;i:0;i:4711;i:75;i:2;i:7;})"
                           R"(s:16:"build:links_none";a:3:{i:0;i:30;i:1;i:0;i:2;i:7;}}})";
  ASSERT_TRUE(writeStoreFile(folder_ / "qxwh.bin.full", [&](const TextSink& sink) { sink(file); }));
  QXWordHistory history(log_);
  ASSERT_TRUE(history.init(folder_.path()));
  LearntMessage message;
  for (const char* finding : {"spf_pass", "dmarc_fail"}) message.words.add(WordPlace::field, finding);
  message.words.add(WordPlace::build, "links_none");
  const auto [places, words] = history.lookUp(message);
  ASSERT_EQ(words.size(), 3);
  EXPECT_EQ(words[0].tally.ham, 10);
  EXPECT_EQ(words[1].tally.spam, 5);
  EXPECT_EQ(words[1].lastWay, 4711);
  EXPECT_EQ(places[static_cast<size_t>(WordPlace::field)].ham, 10);
  EXPECT_EQ(places[static_cast<size_t>(WordPlace::build)].ham, 2);
}

// The engine finds as few senders as can have written all conversations. So an address that a list adds to
// each of its letters stands for all who write there.
TEST_F(History, FindsWhoWroteTheConversationsOfAnOlderFile) {
  const auto sendersOfFile = [&](std::initializer_list<std::pair<const char*, int>> letters) {
    std::string words = R"(s:8:"text:the";a:3:{i:0;i:150;i:1;i:0;i:2;i:7;})";
    for (const auto& [sender, count] : letters) {
      const std::string word = std::string("sender:") + sender;
      words += "s:" + std::to_string(word.size()) + ":\"" + word +
               "\";a:3:{i:0;i:" + std::to_string(count * 15) + ";i:1;i:0;i:2;i:7;}";
    }
    QXWordHistory history(log_);
    const std::string file =
        "a:3:{s:3:\"ham\";i:150;s:4:\"spam\";i:15;s:5:\"words\";a:" + std::to_string(letters.size() + 1) +
        ":{" + words + "}}";
    EXPECT_TRUE(writeStoreFile(folder_ / "qxwh.bin.full", [&](const TextSink& sink) { sink(file); }));
    EXPECT_TRUE(history.init(folder_.path()));
    return sendersOf(history, MailSort::conversation);
  };
  EXPECT_EQ(sendersOfFile({{"list-admin@example.org", 10}, {"ann@example.org", 5}, {"bob@example.org", 5}}),
            1);
  EXPECT_EQ(sendersOfFile(
                {{"ann@example.org", 4}, {"bob@example.org", 4}, {"example.org", 10}, {"c@d.example", 2}}),
            3);
}

// What the engine learns alone is halved when it grows too much. Else a new wave of spam would say nothing
// after a year without lessons.
TEST_F(History, ItsOwnLessonsGrowOld) {
  QXWordHistory first(log_), second(log_);
  ASSERT_TRUE(first.init(folder_.path()) && second.init(folder_.path()));
  const auto learn = [](QXWordHistory& history, std::string_view word, int weight, int times) {
    for (int i = 0; i < times; ++i) {
      history.train(messageOf({word}), MessageKind::spam, weight, 100);
      history.train(messageOf({"lunch"}), MessageKind::ham, weight, 0);
    }
  };
  learn(first, "pills", 15, 100);
  learn(first, "pills", 1, 20000);
  learn(first, "watches", 1, 300);
  EXPECT_GE(countsOf(first, "watches")[1], 10);
  EXPECT_GE(countsOf(first, "pills")[1], 100);
  // Two programs that halve at once don't do it twice.
  ASSERT_TRUE(first.save() && second.reload());
  for (QXWordHistory* history : {&first, &second}) learn(*history, "watches", 1, 700);
  ASSERT_TRUE(first.save() && second.save() && first.reload());
  for (QXWordHistory* history : {&first, &second}) EXPECT_GE(countsOf(*history, "watches")[1], 20);
}

// Where nearly all wanted mail of an older file was sent letters, only what they say is kept. Their headers
// would make spam of whatever only mail that arrives has.
TEST_F(History, AnOlderFileOfSentLettersKeepsWhatTheySay) {
  const auto wordsOf = [&](int received) {
    QXWordHistory history(log_);
    const auto word = [](const std::string& text, int ham) {
      return "s:" + std::to_string(text.size()) + ":\"" + text + "\";a:3:{i:0;i:" + std::to_string(ham * 15) +
             ";i:1;i:15;i:2;i:7;}";
    };
    const std::string file = "a:4:{s:3:\"ham\";i:1500;s:4:\"spam\";i:15;s:5:\"words\";a:3:{" +
                             word("field:from", 100) + word("field:received", received) +
                             word("text:lunch", 100) +
                             "}s:7:\"senders\";a:4:{s:5:\"plain\";a:1:{i:0;s:3:\"a@b\";}s:4:\"html\";a:0:{}"
                             "s:13:\"conversations\";a:1:{i:0;s:3:\"a@b\";}s:5:\"lists\";a:0:{}}}";
    EXPECT_TRUE(writeStoreFile(folder_ / "qxwh.bin.full", [&](const TextSink& sink) { sink(file); }));
    EXPECT_TRUE(history.init(folder_.path()));
    LearntMessage asked = messageOf({"lunch"});
    const auto places = history.lookUp(asked).places;
    return std::vector<double>{places[static_cast<size_t>(WordPlace::text)].ham,
                               places[static_cast<size_t>(WordPlace::field)].ham,
                               static_cast<double>(sendersOf(history, MailSort::plain))};
  };
  EXPECT_THAT(wordsOf(50), ElementsAre(100, 150, 1));
  EXPECT_THAT(wordsOf(5), ElementsAre(100, 0, 0));
}

TEST_F(History, LengthDoesNotSpeakForWantedMail) {
  QXWordHistory history(log_);
  std::vector<std::string> texts;
  for (int i = 0; i < 12; ++i) texts.push_back("word" + std::to_string(i));
  // Both kinds use the same words alike, but a letter has twelve times as many.
  for (const std::string& word : texts) {
    history.train(messageOf({texts.begin(), texts.end()}), MessageKind::ham, 15, 0);
    history.train(messageOf({word}), MessageKind::spam, 15, 100);
  }
  EXPECT_THAT(judgeByHistory(history, nullptr, messageOf({"word1", "word2"}), log_), IsEmpty());
}

// One kind may have taught no word of some place: sent letters name no servers and hardly a link.
TEST_F(History, AWordNeverSpeaksForAKindThatNeverHadIt) {
  for (const MessageKind kind : {MessageKind::spam, MessageKind::ham}) {
    QXWordHistory history(log_);
    for (int i = 0; i < 500; ++i) history.train(messageOf({std::to_string(i)}), kind, 15, 100);
    EXPECT_THAT(judgeByHistory(history, nullptr, messageOf({"7"}), log_), IsEmpty());
  }
}

TEST_F(History, LettersDoNotDrownReceipts) {
  QXWordHistory words(log_);
  QXRuleHistory rules(log_);
  for (QXHistory* history : std::initializer_list<QXHistory*>{&words, &rules}) {
    for (int i = 0; i < 200; ++i) {
      history->train(messageOf({"meeting"}), MessageKind::ham, 15, 0);
      history->train(receiptOf("", {"password"}, {7}), MessageKind::spam, 15, 100);
      if (i < 5) history->train(receiptOf("", {"password"}, {7}), MessageKind::ham, 15, 0);
    }
  }
  EXPECT_THAT(judgeByHistory(words, &rules, receiptOf("", {"password"}, {7}), log_), IsEmpty());
  const auto asAnswer = judgeByHistory(words, &rules, messageOf({"password"}, {7}), log_);
  ASSERT_EQ(asAnswer.size(), 2);
  for (const Judgement& judgement : asAnswer) EXPECT_GT(judgement.logOdds, 0);
}

// Who gets spam in English and letters in German finds all English words in spam. Yet few of them are spam.
TEST_F(History, ALanguageIsNoSpam) {
  QXWordHistory history(log_);
  const std::vector<std::string_view> english = {"the", "and", "you", "of", "to", "we", "is", "for"};
  const auto with = [](std::vector<std::string_view> words, std::string_view word) {
    words.push_back(word);
    return messageOf(words);
  };
  for (int i = 0; i < 40; ++i) {
    history.train(with(english, i % 2 ? "pills" : "offer"), MessageKind::spam, 15, 100);
    history.train(
        i < 2 ? messageOf(english) : messageOf({"der", "und", "sie", "von", "zu", "wir", "ist", "an"}),
        MessageKind::ham, 15, 0);
  }
  EXPECT_THAT(judgeByHistory(history, nullptr, with(english, "lunch"), log_), IsEmpty());

  // A word that two languages share tells nothing of the other.
  const std::vector<std::string_view> french = {"le", "et", "vous", "de", "nous", "est", "pour", "for"};
  for (int i = 0; i < 10; ++i) history.train(with(french, "offre"), MessageKind::spam, 15, 100);
  const auto isSpam = [&](const LearntMessage& message) {
    const auto judgements = judgeByHistory(history, nullptr, message, log_);
    return judgements.size() == 1 && judgements[0].logOdds > 5;
  };
  EXPECT_TRUE(isSpam(with(french, "offre")));

  // Nor do a few words of one wanted mail, where all others that are known came from spam.
  std::vector<std::string> texts;
  for (int i = 0; i < 120; ++i) texts.push_back("mot" + std::to_string(i));
  const std::vector<std::string_view> spam(texts.begin(), texts.end());
  for (int i = 0; i < 10; ++i) history.train(messageOf(spam), MessageKind::spam, 15, 100);
  history.train(messageOf({spam.begin(), spam.begin() + 10}), MessageKind::ham, 15, 0);
  EXPECT_TRUE(isSpam(messageOf(spam)));
  EXPECT_FALSE(isSpam(messageOf({spam.begin(), spam.begin() + 80})));  // of these they are an eighth
}

TEST_F(History, JudgesWordsByGroup) {
  QXWordHistory history(log_);
  for (int i = 0; i < 20; ++i) {
    history.train(messageOf({"offer", "the"}), MessageKind::spam, 15, 100);
    history.train(messageOf({"minutes", "the"}), MessageKind::ham, 15, 0);
  }
  const auto judge = [&](std::vector<std::string_view> words) {
    return judgeByHistory(history, nullptr, messageOf(std::move(words)), log_);
  };
  const auto spam = judge({"offer", "the", "new"});
  ASSERT_EQ(spam.size(), 1);
  EXPECT_EQ(spam[0].group, EvidenceGroup::text);
  EXPECT_GT(spam[0].logOdds, 0);
  EXPECT_THAT(spam[0].strongest, ElementsAre("text:offer"));
  EXPECT_LT(judge({"minutes"})[0].logOdds, 0);
  EXPECT_THAT(judge({"the"}), IsEmpty());
}

}  // namespace
}  // namespace Quellex
