#include "gui/boxsweep/scan/trainer.h"

#include <algorithm>
#include <chrono>
#include <string_view>
#include <thread>

#include "apps/common/http_proxy.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "gui/boxsweep/scan/processed_ids.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/procedures.h"
#include "gui/common/reg_op.h"

namespace Quellex {
namespace {

constexpr int kAccumulate = -1;

bool hasFallen(std::optional<int32_t> before, std::optional<int32_t> after) {
  return before && after && *after < *before;
}

}  // namespace

Trainer::Trainer(const EngineCalls& calls, std::string confFolder, const Conf& conf)
    : calls_(calls), confFolder_(std::move(confFolder)) {
  SetEngineOptions(conf);
}

void Trainer::SetEngineOptions(const Conf& conf) {
  const auto orNo = [&](const char* key) { return conf.GetValue(key).empty() ? "no" : conf.GetValue(key); };
  // Two names of one option. What isn't said here must not undo what the file says there.
  const char* https = conf.GetValue("use_secure_http").empty() ? "use_https" : "use_secure_http";
  const bool usesProxy = yesOrNo(conf.GetValue("use_proxy_server")).value_or(false);
  options_ = {{"netcheck", conf.GetValue("netcheck")},
              {"ruleupdate", conf.GetValue("ruleupdate")},
              {"network_readonly", orNo("network_readonly")},
              {"prodcode", "1"},
              {"client_product", "QXPlenWin"},
              {"client_product_version", ownRelease()},
              {"use_cache", "no"},
              {"use_secure_http", orNo(https)},
              {"offsetdir", confFolder_},
              {"proxy_host", usesProxy ? conf.GetValue("proxy_host") : ""}};
  if (usesProxy && conf.GetValue("proxy_userpwd").empty()) return;

  HttpProxy proxy;
  proxy.setLogin(conf.GetValue("proxy_userpwd"),
                 readSiteSettings(confFolder_ + "/site.conf").settings.passwordKey);
  options_.emplace_back("proxy_userpwd",
                        usesProxy && !proxy.user.empty() ? proxy.user + ":" + proxy.password : "");
}

void Trainer::start() {
  engine_ = calls_.constructor("Plenar", confFolder_.c_str());
  if (engine_ == nullptr) throw EngineFailure{"The engine could not be created."};
  const auto hearAlarm = [](void* trainer, const char* text) {
    WriteLog(text);
    if (std::string_view(text).find(kLessonsNotSaved) != std::string_view::npos)
      static_cast<Trainer*>(trainer)->alarmed_ = true;
  };
  calls_.setAlarmCallback(engine_, hearAlarm, this);
  for (const auto& [name, value] : options_) calls_.setOption(engine_, name, value.c_str());
  if (only_)
    calls_.setOption(engine_, *only_ == LearningStore::words ? "enable_rules" : "enable_word_training", "no");

  const int result = calls_.initialize(engine_);
  if (result == QX_OK) return;
  stop();
  throw EngineFailure{"The engine could not be initialised: error " + intToString(result) + "."};
}

void Trainer::stop() {
  if (engine_ != nullptr) calls_.destructor(std::exchange(engine_, nullptr));
}

SavedStores Trainer::save() {
  std::array<Totals, kLearningStores.size()> before;
  std::ranges::transform(kLearningStores, before.begin(), [this](auto store) { return totals(store); });
  alarmed_ = false;
  stop();
  const bool complained = alarmed_;
  start();
  SavedStores saved;
  std::ranges::transform(kLearningStores, before, saved.begin(), [this](auto store, const Totals& then) {
    const Totals now = totals(store);
    return !hasFallen(then.spam, now.spam) && !hasFallen(then.ham, now.ham);
  });
  const auto count = std::ranges::count(saved, true);
  if (count == 0 || (complained && count == std::ssize(saved))) throw EngineFailure();
  return saved;
}

void Trainer::teachOnly(std::optional<LearningStore> store) {
  if (store == std::exchange(only_, store)) return;
  stop();
  start();
}

void Trainer::awaitLostStores(const std::stop_token& stopped) {
  constexpr int kTries = 5;
  const auto isLost = [this](LearningStore store) { return stateOf(store) == "lost"; };
  const std::string daemonPort = textOf(RegOp::product().Value("qxserve_port"));
  if (daemonPort.empty() || daemonPort == "0") return;
  for (int i = 0; i < kTries && std::ranges::any_of(kLearningStores, isLost); ++i) {
    if (stopped.stop_requested()) return;
    std::this_thread::sleep_for(std::chrono::seconds(2));
    stop();
    start();
  }
}

void Trainer::teach(const std::string& text, int weight) {
  calls_.addMessage2(engine_, text.c_str(), weight, 0);
}

void Trainer::noteSender(const std::string& address) {
  int offset = 0;
  calls_.getSpamAddrFrom(engine_, address.c_str(), &offset);
  if (offset == 0) calls_.addSpamAddrFrom(engine_, address.c_str(), 1, kAccumulate);
}

void Trainer::noteRecipient(const std::string& address) {
  calls_.addSpamAddrTo(engine_, address.c_str(), 1, kAccumulate);
}

std::string Trainer::stateOf(LearningStore store) const {
  char state[32] = "";
  calls_.getHistoryState(engine_, store == LearningStore::words, state, sizeof state);
  return state;
}

std::string Trainer::identityOf(LearningStore store) const {
  const std::string state = stateOf(store);
  if (state == "off") return {};
  return state == "new" || state == "lost" ? kNoStore : state;
}

Trainer::Totals Trainer::totals(LearningStore store) const {
  const std::string name = store == LearningStore::words ? "wordtraining_total" : "ruletraining_total";
  const auto read = [&](const char* kind) {
    char text[20] = "";
    unsigned length = sizeof text;
    const int result = calls_.getOption(engine_, (name + kind).c_str(), text, &length);
    return result == QX_OK ? wholeNumber(text) : std::nullopt;
  };
  return {.spam = read("spam"), .ham = read("ham")};
}

void Trainer::SaveTrainingTotals() const {
  if (engine_ == nullptr) return;
  const Totals now = totals(LearningStore::words);
  if (now.ham) RegOp::product().Value("ham_training", *now.ham);
  if (now.spam) RegOp::product().Value("spam_training", *now.spam);
}

}  // namespace Quellex
