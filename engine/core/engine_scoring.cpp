// What the engine does with single messages: scoring and training.
#include <algorithm>

#include "engine/base/files.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/core/engine.h"
#include "engine/message/message.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/score_offsets.h"
#include "engine/rules/word_history.h"

namespace Quellex {
namespace {

// Handed to train as its third argument: 15 from learn, 1 from trainHistories.
constexpr int kTaughtByHand = 15;
constexpr int kTaughtByEngine = 1;

// The limits differ at the edge: 100 teaches spam, -100 teaches nothing and -101 teaches ham.
bool teachesSpam(int weight) { return weight >= 100; }
bool teachesHam(int weight) { return weight < -100; }

}  // namespace

int QXEngine::computeScore(const char* text, unsigned length, unsigned* score) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::computeScore\n");
  // A disabled engine reports success without being set up, and leaves *score as the caller had
  // it.
  if (settings()->analysis.dbg_engine_disable) return QX_OK;
  initialiseOnce();
  return QXMessage(*this).computeScore(text, length, score);
}

int QXEngine::computeScore(const char* headers, const char* body, unsigned length, unsigned* score) {
  if (settings()->analysis.dbg_engine_disable) return QX_OK;
  initialiseOnce();
  return QXMessage(*this).computeScoreParts(headers, body, length, score);
}

// ---- Training

int QXEngine::addMessage(int weight, const char* text, unsigned length, int flag) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::addMessage\n");
  if (!text || length == 0 || !ready()) return QX_ERR_NULL_HANDLE;
  QXMessage message(*this);
  // The score is dropped; the full run is made for what learntMessage returns afterwards. A weight
  // that teaches no history needs only the fingerprint, by which a score offset is stored.
  if (learns(*settings(), weight)) {
    unsigned score = 0;
    message.computeScoreForTraining(text, length, &score, false);
  } else {
    message.getFingerprint(text, length);
  }
  return learn(weight, message.learntMessage(), flag);
}

int QXEngine::addMessage(int weight, const char* headers, const char* body, unsigned length, int flag) {
  if (!ready()) return QX_ERR_NULL_HANDLE;
  QXMessage message(*this);
  if (learns(*settings(), weight)) {
    unsigned score = 0;
    message.computeScoreForTraining(headers, body, length, &score);
  } else {
    message.getFingerprintParts(headers, body, length);
  }
  return learn(weight, message.learntMessage(), flag);
}

// Whether this weight teaches the histories; it may still set a score offset.
bool QXEngine::learns(const EngineSettings& settings, int weight) const {
  // A weight of 50, for example, stops here and can only become a score offset.
  if (!settings.learning.enable_training_updates || !(teachesSpam(weight) || teachesHam(weight)))
    return false;
  // One history that is both switched on and open is enough.
  return (settings.rules.enable_rules && ruleHistory()) ||
         (settings.learning.enable_word_training && wordHistory());
}

// Teaches the histories first and then stores the score offset, each only if the options want it.
// The message must already have been scored or fingerprinted by the caller.
int QXEngine::learn(int weight, const LearntMessage& message, int flag) {
  // One snapshot serves the whole call, so options reloaded meanwhile cannot change the decision
  // halfway.
  const auto settings = settings_.get();
  const bool teaches = learns(*settings, weight);
  int result = QX_OK;
  if (teaches) {
    const MessageKind kind = teachesSpam(weight) ? MessageKind::spam : MessageKind::ham;
    // Maps the weight to 0 to 100 around a middle of 50: 100 gives 75, 200 and more give 100, -101
    // gives 25 because the division drops the fraction, and -200 and less give 0.
    const int strength = std::clamp(weight / 4 + 50, 0, 100);
    // Keeps both histories alive during the loop, even if the stores are replaced meanwhile.
    const auto stores = stores_.get();
    for (QXHistory* history : {static_cast<QXHistory*>(stores->ruleHistory.get()),
                               static_cast<QXHistory*>(stores->wordHistory.get())}) {
      // A history that fails does not keep the other from being taught; the failure is only
      // remembered for the result.
      if (history && !history->train(message, kind, kTaughtByHand, strength)) result = QX_ERR_EXCEPTION;
    }
    publishTrainingTotals();
  }

  if (!settings->learning.use_score_offsets) return result;
  const auto offsets = scoreOffsets();
  // Without a store for offsets the call still counts as done if it taught a history. Otherwise
  // nothing was learnt, and the caller gets 1001.
  if (!offsets) return teaches ? result : QX_ERR_NULL_HANDLE;
  const int stored = offsets->train(weight, message, flag);
  // An error from the offsets takes precedence over one from the histories.
  return stored != QX_OK ? stored : result;
}

// Unlike learn, this passes the score on as the strength without mapping it, and reports no
// failure to the caller.
void QXEngine::trainHistories(const LearntMessage& message, bool isSpam, unsigned score) {
  const MessageKind kind = isSpam ? MessageKind::spam : MessageKind::ham;
  const auto stores = stores_.get();
  if (stores->ruleHistory)
    stores->ruleHistory->train(message, kind, kTaughtByEngine, static_cast<int>(score));
  if (stores->wordHistory)
    stores->wordHistory->train(message, kind, kTaughtByEngine, static_cast<int>(score));
  publishTrainingTotals();
}

// Programs read them as options.
void QXEngine::publishTrainingTotals() {
  // Saves a total only if its text differs from the override already there, which spares a write
  // when training left the number as it was.
  auto tell = [this](const std::string& option, int32_t total) {
    const std::string text = intToString(total);
    std::string told;
    options_.overrides().get(option, told);
    if (told != text) options_.overrides().saveUser(option, text);
  };
  auto publish = [&](const QXHistory* history, const std::string& name) {
    if (!history) return;
    const MessageTotals totals = history->totals();
    tell(name + "_totalham", totals.ham);
    tell(name + "_totalspam", totals.spam);
  };
  publish(ruleHistory().get(), "ruletraining");
  publish(wordHistory().get(), "wordtraining");
}

// Saves the offsets, then the histories. The answer tells only that the engine was ready; what
// saveScoreOffsets returns is not passed on.
int QXEngine::flushTrainingWriteBuffer() {
  debugLog(log_, 5, "Reliability : Inside QXEngine::flushTrainingWriteBuffer\n");
  if (!ready()) return QX_ERR_NULL_HANDLE;
  saveScoreOffsets();
  saveHistories(*stores_.get());
  return QX_OK;
}

// ---- Score offsets

// The result of `change(offsets)`; 0 while they are switched off, 1001 without a store.
template <class Change>
int QXEngine::changeScoreOffsets(Change change) {
  if (!settings()->learning.use_score_offsets) return QX_OK;
  // Holding the pointer here keeps the store alive until the change is done.
  const auto offsets = scoreOffsets();
  return offsets ? change(*offsets) : QX_ERR_NULL_HANDLE;
}

int QXEngine::addAddress(int kind, const char* address) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::addAddress\n");
  if (!scoreOffsets()) return QX_OK;  // callers expect an error from the removals only
  return changeScoreOffsets([&](QXScoreOffsets& offsets) {
    // A null address is an error only when there is a store to change; before that, addAddress has
    // already returned 0.
    return address ? offsets.addAddress(kind, address) : QX_ERR_NULL_HANDLE;
  });
}

int QXEngine::deleteAddress(const char* address) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::deleteAddress\n");
  return changeScoreOffsets(
      [&](QXScoreOffsets& offsets) { return address ? offsets.deleteAddress(address) : QX_ERR_NULL_HANDLE; });
}

int QXEngine::deleteMessage(const char* text, unsigned length) {
  debugLog(log_, 5, "Reliability : Inside QXEngine::deleteMessage\n");
  return changeScoreOffsets([&](QXScoreOffsets& offsets) {
    // Messages are found by fingerprint, so the text has to be the one that was added. The
    // fingerprint is computed inside the change, which means no work is done while offsets are
    // switched off.
    return text ? offsets.deleteMessage(QXMessage(*this).getFingerprint(text, length)) : QX_ERR_NULL_HANDLE;
  });
}

int QXEngine::saveScoreOffsets() {
  debugLog(log_, 5, "Reliability : Inside QXEngine::saveScoreOffsets\n");
  // Checked before the option, so an engine that is not ready answers 1001 even with offsets
  // switched off.
  if (!ready()) return QX_ERR_NULL_HANDLE;
  return changeScoreOffsets([](QXScoreOffsets& offsets) { return offsets.saveScoreOffsets(); });
}

// ---- Scores of addresses

std::shared_ptr<QXScoreOffsets> QXEngine::addressScores() const {
  // The scores of addresses live in the same store as the offsets but have their own switch. While
  // it is off the callers below answer 1001, where changeScoreOffsets would answer 0.
  return settings()->learning.use_score_history ? scoreOffsets() : nullptr;
}

int QXEngine::addSpamAddrTo(const char* address, int offset, int accumulate) {
  const auto scores = addressScores();
  if (!scores) return QX_ERR_NULL_HANDLE;
  scores->addresses().addSpamAddrTo(address, offset, accumulate);
  return QX_OK;
}

int QXEngine::addSpamAddrFrom(const char* address, int offset, int accumulate) {
  const auto scores = addressScores();
  if (!scores) return QX_ERR_NULL_HANDLE;
  scores->addresses().addSpamAddrFrom(address, offset, accumulate);
  return QX_OK;
}

int QXEngine::getSpamAddrFrom(const char* address, int* offset) {
  const auto scores = addressScores();
  // On this path *offset is not written, so the caller must look at the result first.
  if (!scores) return QX_ERR_NULL_HANDLE;
  *offset = scores->addresses().getSpamAddrFrom(address);
  return QX_OK;
}

int QXEngine::importAddressSettings(const std::filesystem::path& file) {
  const auto text = readFile(file);
  if (!text) return QX_ERR_NULL_HANDLE;
  const auto scores = addressScores();
  bool heading = true;  // the first line names no address
  for (std::string_view line : splitViews(*text, "\n")) {
    std::string entry(trimmed(line));
    // The order of the conditions matters: blank lines and comments are dismissed before the
    // exchange runs, so they do not use up the heading. A file with a comment, a heading and two
    // entries imports the two entries.
    if (entry.empty() || entry.front() == '#' || std::exchange(heading, false)) continue;
    toLower(entry);
    // The missing store is noticed only at an entry, so a file without entries succeeds either
    // way.
    const int result = scores ? scores->importAddressLine(entry) : QX_ERR_NULL_HANDLE;
    // The first refused line ends the import; the lines before it have already been handed to the
    // store.
    if (result != QX_OK) return result;
  }
  return QX_OK;
}

}  // namespace Quellex
