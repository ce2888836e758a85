/*
 * Takes lessons from people and from the engine itself and passes them to the rule history, the
 * word history and the score offsets. A person's lesson is read as a message and goes through
 * learn; the engine's own wait in ownLessons_ and end in learnOwn. The set of stores is published
 * as a whole: each operation takes a snapshot, which keeps its stores alive even when
 * prepareStores replaces the set meanwhile. Saving finishes the waiting lessons first, so that
 * they are not left out.
 */
#include "engine/core/learning.h"

#include <algorithm>

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/message/message.h"
#include "engine/options/override.h"
#include "engine/options/settings.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/score_offsets.h"
#include "engine/rules/word_history.h"

namespace Quellex {
namespace {

// Given to train with each lesson: 15 for a person's, 1 for the engine's own.
constexpr int kTaughtByHand = 15;
constexpr int kTaughtByEngine = 1;

bool teachesSpam(int weight) { return weight >= 100; }
// The limits are not symmetric: 100 teaches spam, but -100 teaches nothing and -101 is the first
// to teach wanted mail.
bool teachesHam(int weight) { return weight < -100; }
constexpr int kSurestSpam = 200;  // goes into every store that learns

}  // namespace

// ---- Stores

bool Learning::prepareStores(const EngineSettings& settings) {
  // Keeps two callers from building sets from the same old one, where the later would drop the
  // stores of the earlier. Readers take no part in this lock; they get their snapshot from
  // stores_.
  const std::lock_guard lock(changingStores_);
  const auto& learning = settings.learning;
  const std::string& folder = settings.folders.confdir;
  const auto before = stores_.get();
  const bool moved = before->folder != folder;
  Stores stores;
  // Copies the pointers, not the stores, so what was learnt goes on. After a move the set starts
  // empty and is made anew for the new folder.
  if (!moved) stores = *before;
  stores.folder = folder;

  if (settings.rules.enable_rules && !stores.ruleHistory) {
    stores.ruleHistory = std::make_shared<QXRuleHistory>(engine_.log());
    stores.ruleHistory->init(folder);
  }
  if ((learning.enable_word_training || settings.rules.extended_rules2) && !stores.wordHistory) {
    stores.wordHistory = std::make_shared<QXWordHistory>(engine_.log());
    // Set before init, so that the limit already holds while the history is set up.
    stores.wordHistory->setWordLimit(learning.max_word_entries);
    stores.wordHistory->init(folder);
  }
  const auto& folders = settings.folders;
  if (stores.scoreOffsets) {
    // Only offsets taken over from the old set can need this move; new ones are made in the branch
    // below.
    if (stores.tmpdir != folders.tmpdir) stores.scoreOffsets->moveTo(folders.temporary);
  } else if (learning.use_score_offsets || settings.rules.enable_fingerprint_cache) {
    stores.scoreOffsets = std::make_shared<QXScoreOffsets>(
        folders.offsetdir.empty() ? folder : folders.offsetdir, engine_.log());
  }
  stores.tmpdir = folders.tmpdir;

  if (stores.ruleHistory) stores.ruleHistory->setMultiplier(learning.training_write_buffer);
  if (stores.wordHistory) {
    stores.wordHistory->setWordLimit(learning.max_word_entries);
    stores.wordHistory->setMultiplier(learning.training_write_buffer);
  }
  if (stores.scoreOffsets) stores.scoreOffsets->setMaxScoreOffsets(learning.max_score_offsets);
  if (moved) ownLessons_.finish();  // they belong to the old folder
  // From here on new operations see the new set, while those under way finish with the old one.
  stores_.set(std::move(stores));
  if (!moved) return false;
  ownLessons_.finish();  // one may have begun meanwhile, in the old stores
  // Comes last, so that lessons which reached the old histories up to the switch are saved too;
  // `before` keeps them alive until then.
  saveHistories(*before);
  return true;
}

void Learning::saveHistories() {
  ownLessons_.finish();
  saveHistories(*stores());
}

void Learning::saveHistories(const Stores& stores) {
  if (stores.ruleHistory) stores.ruleHistory->save();
  if (stores.wordHistory) stores.wordHistory->save();
}

void Learning::keepUp() {
  ownLessons_.finish();
  // One snapshot for the whole round, so the three stores belong to the same folder even if the
  // options change in between.
  const auto stores = stores_.get();
  if (stores->ruleHistory) stores->ruleHistory->keepUp();
  if (stores->wordHistory) stores->wordHistory->keepUp();
  if (stores->scoreOffsets) stores->scoreOffsets->keepUp();
  publishTotals();  // other programs train, too
}

// Programs read them as options.
void Learning::publishTotals() {
  auto tell = [this](const std::string& option, int32_t total) {
    const std::string text = intToString(total);
    std::string told;
    options_.get(option, told);
    // Writes only a changed total, which spares a save of the user's options on each lesson.
    if (told != text) options_.saveUser(option, text);
  };
  auto publish = [&](const QXHistory* history, const std::string& name) {
    // Without a history the options keep the totals they had.
    if (!history) return;
    const MessageTotals totals = history->totals();
    tell(name + "_totalham", totals.ham);
    tell(name + "_totalspam", totals.spam);
  };
  // The snapshot lives until the end of this statement, so the bare pointer stays valid during the
  // call.
  publish(stores()->ruleHistory.get(), "ruletraining");
  publish(stores()->wordHistory.get(), "wordtraining");
}

int Learning::flush() {
  debugLog(engine_.log(), 5, "Reliability : Inside QXEngine::flushTrainingWriteBuffer\n");
  if (!engine_.ready()) return QX_ERR_NULL_HANDLE;
  saveScoreOffsets();
  saveHistories();
  return QX_OK;
}

// ---- Lessons

int Learning::addMessage(int weight, const char* text, unsigned length, int flag) {
  debugLog(engine_.log(), 5, "Reliability : Inside QXEngine::addMessage\n");
  if (!text || length == 0 || !engine_.ready()) return QX_ERR_NULL_HANDLE;
  QXMessage message(engine_);
  readForLesson(message, text, length, weight);
  return learn(weight, message.learntMessage(), flag);
}

void Learning::readForLesson(QXMessage& message, const char* text, unsigned length, int weight) const {
  unsigned score = 0;
  // When no history learns from this weight, the fingerprint is enough for the score offsets.
  // Otherwise the message is scored as well, since the histories learn from its words and rule
  // ids.
  if (taughtBy(weight, *stores()).empty()) {
    message.getFingerprint(text, length);
  } else {
    message.computeScoreForTraining(text, length, &score, false);
  }
}

// The pointers are borrowed from `stores`; the caller must hold that snapshot as long as it uses
// them.
std::vector<QXHistory*> Learning::taughtBy(int weight, const Stores& stores) const {
  const auto settings = engine_.settings();
  std::vector<QXHistory*> histories;
  // Weights from -100 to 99 are too weak for the histories and can only become score offsets.
  if (!settings->learning.enable_training_updates || !(teachesSpam(weight) || teachesHam(weight)))
    return histories;
  if (settings->rules.enable_rules && stores.ruleHistory) histories.push_back(stores.ruleHistory.get());
  if (settings->learning.enable_word_training && stores.wordHistory)
    histories.push_back(stores.wordHistory.get());
  return histories;
}

int Learning::learn(int weight, const LearntMessage& message, int flag) {
  const auto stores = stores_.get();
  const std::vector<QXHistory*> histories = taughtBy(weight, *stores);
  int result = QX_OK;
  // A message that could not be read holds nothing to learn, and must not count as learnt.
  const bool isRead = message.words.size() > 0 || !message.ruleIds.empty();
  if (isRead && !histories.empty()) {
    const MessageKind kind = teachesSpam(weight) ? MessageKind::spam : MessageKind::ham;
    // Maps the weight to 0 to 100: 100 gives 75, 200 and more give 100, -120 gives 20, and -200 or
    // less gives 0.
    const int strength = std::clamp(weight / 4 + 50, 0, 100);
    for (QXHistory* history : histories) {
      // A failure is remembered, but the other history still gets the lesson.
      if (!history->train(message, kind, kTaughtByHand, strength)) result = QX_ERR_EXCEPTION;
    }
    publishTotals();
  }

  // The score offsets come after the histories and don't depend on the kind: any weight is stored,
  // even one that taught nothing above.
  if (!engine_.settings()->learning.use_score_offsets) return result;
  // A missing store is an error only if no history could take the lesson either.
  if (!stores->scoreOffsets) return histories.empty() ? QX_ERR_NULL_HANDLE : result;
  const int stored = stores->scoreOffsets->train(weight, message, flag);
  // An error of the score offsets takes precedence over one of the histories.
  return stored != QX_OK ? stored : result;
}

void Learning::trainHistories(const LearntMessage& message, bool isSpam, unsigned score) {
  // Only hands the lesson to the queue, which passes it on to learnOwn.
  ownLessons_.teach(message, isSpam ? MessageKind::spam : MessageKind::ham, static_cast<int>(score));
}

void Learning::learnOwn(const LearntMessage& message, MessageKind kind, int score) {
  // The stores are looked up when the lesson is learnt, not when it was queued. That is why
  // prepareStores finishes the queue both before and after it changes the set.
  const auto stores = stores_.get();
  if (stores->ruleHistory) stores->ruleHistory->train(message, kind, kTaughtByEngine, score);
  if (stores->wordHistory) stores->wordHistory->train(message, kind, kTaughtByEngine, score);
  publishTotals();
}

// ---- Lessons of a folder scan

std::vector<LessonTaker*> Learning::takersOf(int weight, const Stores& stores) const {
  std::vector<LessonTaker*> takers;
  // Like the result of taughtBy, these pointers are valid only while the caller holds `stores`.
  for (QXHistory* history : taughtBy(weight, stores)) takers.push_back(&history->lessons());
  if (!stores.scoreOffsets) return takers;
  const auto settings = engine_.settings();
  if (settings->learning.use_score_offsets) takers.push_back(&stores.scoreOffsets->lessons());
  // The address scores live inside the score offsets but keep their own record of lessons, so each
  // can lack a lesson that the other has.
  if (settings->learning.use_score_history) takers.push_back(&stores.scoreOffsets->addresses().lessons());
  return takers;
}

bool Learning::lacksLesson(LessonKey lesson, int weight) const {
  const auto stores = stores_.get();
  // False when no store learns from this weight: then there is nothing to catch up on.
  return std::ranges::any_of(takersOf(weight, *stores),
                             [&](const LessonTaker* taker) { return !taker->holdsLesson(lesson); });
}

int Learning::addLesson(LessonKey lesson, int weight, const char* text, unsigned length,
                        std::string_view addresses, bool asSenders) {
  if (!text || !engine_.ready()) return QX_ERR_NULL_HANDLE;
  // The addresses are learnt on their own, before the message is read and whether or not it can
  // be.
  if (const auto scores = addressScores())
    scores->addresses().learn(lesson, splitString(addresses, ";", false, true), asSenders);
  QXMessage message(engine_);
  readForLesson(message, text, length, weight);
  LearntMessage learnt = message.learntMessage();
  // The key travels with the message, so that the stores can tell which lesson this is.
  learnt.lesson = lesson;
  return learn(weight, learnt, 0);
}

int Learning::takeOverLesson(LessonKey lesson, LessonKey known) {
  const auto stores = stores_.get();
  // The weight is not known here. 200 passes the limit for spam, and wanted mail goes into the
  // same stores, so no taker is missed.
  for (LessonTaker* taker : takersOf(kSurestSpam, *stores)) {
    if (taker->holdsLesson(known)) taker->setLesson(lesson, true);
  }
  return QX_OK;
}

int Learning::forgetLesson(LessonKey lesson) {
  const auto stores = stores_.get();
  for (LessonTaker* taker : takersOf(kSurestSpam, *stores)) taker->setLesson(lesson, false);
  return QX_OK;
}

bool Learning::hasLostStore() const {
  const auto stores = stores_.get();
  return std::ranges::any_of(takersOf(kSurestSpam, *stores), &LessonTaker::isLost);
}

// ---- Score offsets

// The result of `change(offsets)`; 0 while they are switched off, 1001 without a store.
template <class Change>
int Learning::changeScoreOffsets(Change change) {
  if (!engine_.settings()->learning.use_score_offsets) return QX_OK;
  // Holds the store while `change` works on it, even if the set is replaced.
  const auto offsets = stores()->scoreOffsets;
  return offsets ? change(*offsets) : QX_ERR_NULL_HANDLE;
}

int Learning::addAddress(int kind, const char* address) {
  debugLog(engine_.log(), 5, "Reliability : Inside QXEngine::addAddress\n");
  if (!stores()->scoreOffsets) return QX_OK;  // callers expect an error from the removals only
  return changeScoreOffsets([&](QXScoreOffsets& offsets) {
    return address ? offsets.addAddress(kind, address) : QX_ERR_NULL_HANDLE;
  });
}

int Learning::deleteAddress(const char* address) {
  debugLog(engine_.log(), 5, "Reliability : Inside QXEngine::deleteAddress\n");
  return changeScoreOffsets(
      [&](QXScoreOffsets& offsets) { return address ? offsets.deleteAddress(address) : QX_ERR_NULL_HANDLE; });
}

int Learning::deleteMessage(const char* text, unsigned length) {
  debugLog(engine_.log(), 5, "Reliability : Inside QXEngine::deleteMessage\n");
  return changeScoreOffsets([&](QXScoreOffsets& offsets) {
    // The braces give both returns the type int, as the lambda's return type is deduced from them.
    if (!text) return int{QX_ERR_NULL_HANDLE};
    QXMessage message(engine_);
    // The score doesn't matter for taking a message back, so the fingerprint will do.
    message.getFingerprint(text, length);
    return offsets.deleteMessage(message.learntMessage());
  });
}

int Learning::saveScoreOffsets() {
  debugLog(engine_.log(), 5, "Reliability : Inside QXEngine::saveScoreOffsets\n");
  if (!engine_.ready()) return QX_ERR_NULL_HANDLE;
  return changeScoreOffsets([](QXScoreOffsets& offsets) { return offsets.saveScoreOffsets(); });
}

// ---- Scores of addresses

std::shared_ptr<QXScoreOffsets> Learning::addressScores() const {
  // Hands out shared ownership, so the callers can work on the store without holding a snapshot.
  return engine_.settings()->learning.use_score_history ? stores()->scoreOffsets : nullptr;
}

int Learning::addSpamAddrTo(const char* address, int offset, int accumulate) {
  const auto scores = addressScores();
  if (!scores) return QX_ERR_NULL_HANDLE;
  scores->addresses().addSpamAddrTo(address, offset, accumulate);
  return QX_OK;
}

int Learning::addSpamAddrFrom(const char* address, int offset, int accumulate) {
  const auto scores = addressScores();
  if (!scores) return QX_ERR_NULL_HANDLE;
  scores->addresses().addSpamAddrFrom(address, offset, accumulate);
  return QX_OK;
}

int Learning::getSpamAddrFrom(const char* address, int* offset) {
  const auto scores = addressScores();
  if (!scores) return QX_ERR_NULL_HANDLE;
  *offset = scores->addresses().getSpamAddrFrom(address);
  return QX_OK;
}

int Learning::importAddressSettings(const std::filesystem::path& file) {
  const auto text = readFile(file);
  if (!text) return QX_ERR_NULL_HANDLE;
  const auto scores = addressScores();
  bool heading = true;  // the first line names no address
  for (std::string_view line : splitViews(*text, "\n")) {
    std::string entry(trimmed(line));
    if (entry.empty() || entry.front() == '#' || std::exchange(heading, false)) continue;
    toLower(entry);
    const int result = scores ? scores->importAddressLine(entry) : QX_ERR_NULL_HANDLE;
    // Stops at the first bad line; the lines before it stay imported. Switched-off scores show up
    // here too, so a file with nothing but a heading succeeds.
    if (result != QX_OK) return result;
  }
  return QX_OK;
}

}  // namespace Quellex
