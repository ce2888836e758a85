#include "gui/boxsweep/scan/trainer.h"

#include <chrono>
#include <string_view>
#include <thread>

#include "apps/common/engine_settings.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/procedures.h"
#include "gui/common/reg_op.h"

namespace Quellex {

Trainer::Trainer(const EngineCalls& calls, std::string confFolder)
    : calls_(calls), confFolder_(std::move(confFolder)) {
  const SettingsMap file = settingsOfFile(confFolder_ + "/quellex.conf");
  options_ = engineOptions(file, readSiteSettings(confFolder_ + "/site.conf").settings);
  options_["client_product_version"] = ownRelease();
  options_["offsetdir"] = confFolder_;
  for (const char* name : {"network_readonly", "use_secure_http"}) options_.emplace(name, "no");
}

void Trainer::start() {
  engine_ = calls_.constructor("Plenar", confFolder_.c_str());
  if (engine_ == nullptr) throw RaisedError(51, "The engine could not be created.");
  const auto hearAlarm = [](void* trainer, const char* text) {
    WriteLog(text);
    if (std::string_view(text).find(kLessonsNotSaved) != std::string_view::npos)
      static_cast<Trainer*>(trainer)->alarmed_ = true;
  };
  calls_.setAlarmCallback(engine_, hearAlarm, this);
  passOptions(options_,
              [this](const char* name, const char* value) { return calls_.setOption(engine_, name, value); });

  const int result = calls_.initialize(engine_);
  if (result == QX_OK) return;
  stop();
  throw RaisedError(51, "The engine could not be initialised: error " + intToString(result) + ".");
}

void Trainer::stop() {
  if (engine_ != nullptr) calls_.destructor(std::exchange(engine_, nullptr));
}

void Trainer::awaitLostStores(const std::stop_token& stopped) {
  constexpr int kSeconds = 12;
  const std::string daemonPort = textOf(RegOp::product().Value("qxserve_port"));
  if (daemonPort.empty() || daemonPort == "0" || calls_.hasLostStore(engine_) != 1) return;
  for (int i = 0; i < kSeconds && calls_.hasLostStore(engine_) == 1 && !stopped.stop_requested(); ++i)
    std::this_thread::sleep_for(std::chrono::seconds(1));
  stop();
  start();  // reads what was brought back
}

void Trainer::teach(LessonKey lesson, const std::string& text, int weight,
                    const std::vector<std::string>& addresses, bool asSenders) {
  std::string joined;
  joinStrings(joined, addresses, ";");
  // The engine's answer is passed over: its options may have it learn nothing, which is no failure.
  calls_.addLesson(engine_, lesson, text.c_str(), weight, joined.c_str(), asSenders);
}

void Trainer::finish() {
  Totals learnt = totals();
  alarmed_ = false;
  stop();
  const bool complained = alarmed_;
  if (complained) {
    start();
    learnt = totals();  // what the disk has
  }
  if (learnt.ham) RegOp::product().Value("ham_training", *learnt.ham);
  if (learnt.spam) RegOp::product().Value("spam_training", *learnt.spam);
  if (complained) throw RaisedError(51, "What was learnt could not be saved.");
}

Trainer::Totals Trainer::totals() const {
  const auto read = [&](const char* name) {
    char text[20] = "";
    unsigned length = sizeof text;
    const int result = calls_.getOption(engine_, name, text, &length);
    return result == QX_OK ? wholeNumber(text) : std::nullopt;
  };
  return {.spam = read("wordtraining_totalspam"), .ham = read("wordtraining_totalham")};
}

}  // namespace Quellex
