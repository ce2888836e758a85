#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/published.h"
#include "engine/message/checks/engine_services.h"
#include "engine/rules/lesson_queue.h"

namespace Quellex {

class QXHistory;
class QXMessage;
class QXOverride;

// What an engine learns: the stores, the lessons that go into them, their saving and their
// totals. Any thread may call anything. Results are the codes of engine/base/result.h.
class Learning {
 public:
  // A store is made when the options first ask for it and then stays as long as the engine
  // uses its folder.
  struct Stores {
    std::string folder;
    std::string tmpdir;  // when it changes, the score offsets go there
    std::shared_ptr<QXRuleHistory> ruleHistory;
    std::shared_ptr<QXWordHistory> wordHistory;
    std::shared_ptr<QXScoreOffsets> scoreOffsets;
  };

  // Lessons are read by `engine`; the totals are published as values of `options`.
  Learning(EngineServices& engine, QXOverride& options) : engine_(engine), options_(options) {}

  std::shared_ptr<const Stores> stores() const { return stores_.get(); }

  // Makes the stores that the options ask for and that are missing, and hands all of them
  // their limits. One that is no longer asked for stays, with what it has learnt. True when
  // the folder is another than before.
  bool prepareStores(const EngineSettings& settings);
  // For the background loop: saves what has waited, and reads what other programs taught.
  void keepUp();
  // The log names a history that could not be written.
  void saveHistories();
  // Writes at once what keepUp would write by and by. 1001 before initialisation, else 0.
  int flush();
  void publishTotals();

  // ---- Lessons. A weight from 100 up teaches spam, one below -100 wanted mail; any weight
  // becomes the message's own score offset where those are in use.

  int addMessage(int weight, const char* text, unsigned length, int flag);
  // A message that the engine judged by itself, with its score. While another such lesson is being
  // learnt, this one is left for the next caller, or for the next keepUp or save.
  void trainHistories(const LearntMessage& message, bool isSpam, unsigned score);

  // ---- Lessons of a folder scan (see TakenLessons)

  // Whether a store that learns from this weight has not taken it yet.
  bool lacksLesson(LessonKey lesson, int weight) const;
  // addMessage for the stores that lack it; the addresses go to QXAddressScores::learn.
  int addLesson(LessonKey lesson, int weight, const char* text, unsigned length, std::string_view addresses,
                bool asSenders);
  // The stores that hold the lesson `known` hold this one, too.
  int takeOverLesson(LessonKey lesson, LessonKey known);
  // Forgets that the lesson was taken, so that it can be taken again.
  int forgetLesson(LessonKey lesson);
  // Whether one of the stores is lost.
  bool hasLostStore() const;

  // ---- Corrections of the score of single addresses (kind 1 is a sender, any other a
  // recipient) and messages. 0 and nothing happens while score offsets are switched off.

  int addAddress(int kind, const char* address);
  int deleteAddress(const char* address);
  int deleteMessage(const char* text, unsigned length);  // takes back what addMessage stored
  int saveScoreOffsets();

  // ---- Offsets of single addresses; 1001 while address scores are switched off.

  int addSpamAddrTo(const char* address, int offset, int accumulate);
  int addSpamAddrFrom(const char* address, int offset, int accumulate);
  int getSpamAddrFrom(const char* address, int* offset);
  int importAddressSettings(const std::filesystem::path& file);

 private:
  // The histories that a person's lesson of this weight goes into.
  std::vector<QXHistory*> taughtBy(int weight, const Stores& stores) const;
  // All stores in use that take a lesson of this weight.
  std::vector<LessonTaker*> takersOf(int weight, const Stores& stores) const;
  void readForLesson(QXMessage& message, const char* text, unsigned length, int weight) const;
  int learn(int weight, const LearntMessage& message, int flag);
  void learnOwn(const LearntMessage& message, MessageKind kind, int score);
  void saveHistories(const Stores& stores);
  template <class Change>
  int changeScoreOffsets(Change change);
  std::shared_ptr<QXScoreOffsets> addressScores() const;  // null while switched off

  EngineServices& engine_;
  QXOverride& options_;
  std::mutex changingStores_;
  Published<Stores> stores_;
  LessonQueue ownLessons_{
      [this](const LearntMessage& message, MessageKind kind, int score) { learnOwn(message, kind, score); }};
};

}  // namespace Quellex
