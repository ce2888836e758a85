#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "engine/api/qxcore.h"
#include "gui/common/conf.h"

namespace Quellex {

// The functions of the engine that a scan calls.
struct EngineCalls {
  std::function<decltype(QX_constructor)> constructor = QX_constructor;
  std::function<decltype(QX_destructor)> destructor = QX_destructor;
  std::function<decltype(QX_initialize)> initialize = QX_initialize;
  std::function<decltype(QX_setOption)> setOption = QX_setOption;
  std::function<decltype(QX_getOption)> getOption = QX_getOption;
  std::function<decltype(QX_setAlarmCallback)> setAlarmCallback = QX_setAlarmCallback;
  std::function<decltype(QX_getHistoryState)> getHistoryState = QX_getHistoryState;
  std::function<decltype(QX_addMessage2)> addMessage2 = QX_addMessage2;
  std::function<decltype(QX_addSpamAddrTo)> addSpamAddrTo = QX_addSpamAddrTo;
  std::function<decltype(QX_addSpamAddrFrom)> addSpamAddrFrom = QX_addSpamAddrFrom;
  std::function<decltype(QX_getSpamAddrFrom)> getSpamAddrFrom = QX_getSpamAddrFrom;
};

// There is no engine, or it could not save: nothing more can be learnt in this run.
struct EngineFailure {
  std::string reason = "What was learnt could not be saved.";
};

// What the engine keeps lessons in.
enum class LearningStore { words, rules };
inline constexpr std::array kLearningStores = {LearningStore::words, LearningStore::rules};
using SavedStores = std::array<bool, kLearningStores.size()>;

// The scan's own engine, on the configuration folder that the daemon's uses too.
class Trainer {
 public:
  // All that the engine takes of a message.
  static constexpr size_t kLongestText = 102'400;

  Trainer(const EngineCalls& calls, std::string confFolder, const Conf& conf);
  ~Trainer() { stop(); }
  Trainer(const Trainer&) = delete;

  // These four throw EngineFailure.
  void start();
  // Gives which stores have all lessons on disk; one has at least. An engine saves for certain only at its
  // end, so a new one takes over.
  SavedStores save();
  // Goes on with an engine that teaches only this store, or again all of them. Call save() before.
  void teachOnly(std::optional<LearningStore> store);
  // A daemon that still knows what a lost store held writes it anew within seconds. Waits for that.
  void awaitLostStores(const std::stop_token& stop);

  // Empty while the store learns nothing, kNoStore before its first save. A lost store that is begun anew
  // gets another.
  std::string identityOf(LearningStore store) const;

  // What the engine answers is no failure: with its options it may keep no offsets, or learn no words.
  void teach(const std::string& text, int weight);
  void noteSender(const std::string& address);  // unless it is known
  void noteRecipient(const std::string& address);

  // Copies those that the engine tells as numbers into the settings store.
  void SaveTrainingTotals() const;

 private:
  struct Totals {
    std::optional<int32_t> spam, ham;
  };

  void SetEngineOptions(const Conf& conf);
  Totals totals(LearningStore store) const;
  std::string stateOf(LearningStore store) const;
  void stop();

  const EngineCalls& calls_;
  const std::string confFolder_;
  std::vector<std::pair<const char*, std::string>> options_;
  std::optional<LearningStore> only_;
  void* engine_ = nullptr;
  std::atomic<bool> alarmed_ = false;
};

}  // namespace Quellex
