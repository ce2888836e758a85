#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "engine/api/qxcore.h"
#include "engine/base/settings_text.h"

namespace Quellex {

// The number by which the engine knows a message in its folder.
using LessonKey = unsigned long long;

// The functions of the engine that a scan calls.
struct EngineCalls {
  std::function<decltype(QX_constructor)> constructor = QX_constructor;
  std::function<decltype(QX_destructor)> destructor = QX_destructor;
  std::function<decltype(QX_initialize)> initialize = QX_initialize;
  std::function<decltype(QX_setOption)> setOption = QX_setOption;
  std::function<decltype(QX_getOption)> getOption = QX_getOption;
  std::function<decltype(QX_setAlarmCallback)> setAlarmCallback = QX_setAlarmCallback;
  std::function<decltype(QX_lacksLesson)> lacksLesson = QX_lacksLesson;
  std::function<decltype(QX_addLesson)> addLesson = QX_addLesson;
  std::function<decltype(QX_takeOverLesson)> takeOverLesson = QX_takeOverLesson;
  std::function<decltype(QX_forgetLesson)> forgetLesson = QX_forgetLesson;
  std::function<decltype(QX_hasLostStore)> hasLostStore = QX_hasLostStore;
};

// The scan's own engine, on the configuration folder that the daemon's uses too.
class Trainer {
 public:
  Trainer(const EngineCalls& calls, std::string confFolder);
  ~Trainer() { stop(); }
  Trainer(const Trainer&) = delete;

  // Both raise a RaisedError without an engine.
  void start();
  // A daemon that still knows what a lost store held writes it anew within seconds. Waits for that.
  void awaitLostStores(const std::stop_token& stop);

  // See QX_lacksLesson and the functions below it. The engine saves by and by.
  bool lacks(LessonKey lesson, int weight) const { return calls_.lacksLesson(engine_, lesson, weight) == 1; }
  void teach(LessonKey lesson, const std::string& text, int weight, const std::vector<std::string>& addresses,
             bool asSenders);
  void takeOver(LessonKey lesson, LessonKey known) { calls_.takeOverLesson(engine_, lesson, known); }
  void forget(LessonKey lesson) { calls_.forgetLesson(engine_, lesson); }

  // Ends the engine, and copies the totals that it tells as numbers into the settings store. Raises a
  // RaisedError when it could not save all.
  void finish();

 private:
  struct Totals {
    std::optional<int32_t> spam, ham;
  };

  Totals totals() const;
  void stop();

  const EngineCalls& calls_;
  const std::string confFolder_;
  SettingsMap options_;
  void* engine_ = nullptr;
  std::atomic<bool> alarmed_ = false;
};

}  // namespace Quellex
