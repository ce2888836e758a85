#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string>
#include <utility>

#include "engine/rules/count.h"
#include "engine/rules/learnt_message.h"
#include "engine/rules/shared_store.h"

namespace Quellex {

// Numbers of wanted messages and of spam, rounded to whole ones.
struct MessageTotals {
  int32_t ham = 0;
  int32_t spam = 0;
};

// How often something was learnt, in messages.
struct Tally {
  double ham = 0;
  double spam = 0;
  double hamOfSort = 0;  // the part of `ham` that is of the judged message's sort; 0 for a conversation
};

// What the rule history and the word history have in common. Any thread may call
// anything, and several processes may train one folder (see SharedStore).
class QXHistory {
 public:
  virtual ~QXHistory() = default;

  // Remembers the folder and reads the file there. False when that is damaged or can't be read: the log
  // raises an alarm, and the history starts empty.
  virtual bool init(const std::filesystem::path& directory) = 0;

  // Learns one message: as spam or ham, with a weight of 15 when a person decided and 1
  // when the engine did, and with the score (0 to 100) that the message should have had.
  // False when that leaves nothing to learn: a weight below 1 or a score of 50.
  virtual bool train(const LearntMessage& message, MessageKind kind, int weight, int score) = 0;

  // Reads the file again when another process replaced it; keeps what is not saved yet.
  virtual bool reload() = 0;

  // Adds what was learnt to the file. True when all of it is on disk.
  virtual bool save() = 0;

  // For the background loop, every few seconds: saves what has waited for a minute, and reloads.
  virtual void keepUp() = 0;

  // Once so many trained messages wait, `keepUp` saves them before their minute is over; values below 1 are
  // ignored.
  virtual void setMultiplier(int messages) = 0;

  // Whether the history has learnt so many messages of each kind.
  virtual bool isTrained(int minTraining) const = 0;

  virtual MessageTotals totals() const = 0;

  virtual LessonTaker& lessons() = 0;

  // Stored counts are divided by this to get messages.
  static constexpr int getOverallDefaultMultiplier() { return kCountsPerMessage; }
};

// A history that keeps its Content in a SharedStore.
template <class Content>
class StoredHistory : public QXHistory {
 public:
  bool init(const std::filesystem::path& directory) override { return store_.open(directory); }
  bool reload() override { return store_.reload(); }
  bool save() override { return store_.save(); }
  void keepUp() override { store_.keepUp(messagesPerSave_); }
  LessonTaker& lessons() override { return store_; }

  void setMultiplier(int messages) override {
    if (messages > 0) messagesPerSave_ = messages;
  }

  bool isTrained(int minTraining) const override {
    const MessageTotals seen = totals();
    return seen.ham >= minTraining && seen.spam >= minTraining;
  }

 protected:
  StoredHistory(QXLog& log, std::string fileName) : store_(log, std::move(fileName)) {}

  // Learns a message by `change(content, ham, spam)`, which gets the amount for the message's kind and 0 for
  // the other. False when the amount is 0.
  template <class Change>
  bool learn(const LearntMessage& message, MessageKind kind, int32_t amount, Change change) {
    if (amount == 0) return false;
    const int32_t ham = kind == MessageKind::ham ? amount : 0;
    store_.learn([&](Content& content) { change(content, ham, amount - ham); }, message.lesson);
    return true;
  }

  SharedStore<Content> store_;

 private:
  std::atomic<int> messagesPerSave_{1000};
};

}  // namespace Quellex
