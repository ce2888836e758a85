#include "engine/options/option_keeper.h"

#include <algorithm>
#include <utility>

#include "engine/base/caller_buffer.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/options/catalogue.h"

namespace Quellex {
namespace {

constexpr const char* kConfigurationFile = "quellex.conf";
constexpr const char* kDebugFile = "quellex_dbg.conf";
constexpr const char* kOptionLog = "qxopt.tmp";

// An automatic value that comes with the engine: where memory weighs much, one copy of the rules has to do.
const std::vector<std::string> kBuiltInOverride = {
    "+", "opt", "num_rule_copies",
    "function option_eval(a) if (tonumber(a.memory) >= 75) then return \"1\" else return \"2\" end end", "0"};

bool canBeSet(const Option& option) {
  return option.reach == Option::Reach::Everywhere || option.reach == Option::Reach::RunTime;
}

bool isReadAtStartUp(const Option& option) {
  return option.reach == Option::Reach::Everywhere || option.reach == Option::Reach::File;
}

void updateLogLevel(const EngineSettings& settings, QXLog& log) {
  const int32_t level = settings.log.dbg_verbose_level;
  log.setVerboseLevel(settings.log.verbose ? std::max(level, 5) : level);
}

// The setter knows only whole words. In the file "Yes  # mine" is a yes, as for the other programs.
std::string_view asTheSetterTakesIt(const Option& option, std::string_view value) {
  const bool isYesNo = std::holds_alternative<bool& (*)(EngineSettings&)>(option.slot);
  const auto choice = isYesNo ? yesOrNo(value) : std::nullopt;
  return choice ? (*choice ? "yes" : "no") : value;
}

// The typed reading of one file entry, whose limits are wider than those at run time.
void readEntry(const Option& option, const QXOptions& file, Applying& applying) {
  if (const auto* yesNo = std::get_if<bool& (*)(EngineSettings&)>(&option.slot)) {
    bool& value = (*yesNo)(applying.settings);
    value = file.getBool(option.name, value);
  } else if (const auto* integer = std::get_if<int32_t& (*)(EngineSettings&)>(&option.slot)) {
    int32_t& value = (*integer)(applying.settings);
    value = file.getInt(option.name, value, option.fileLimits.low, option.fileLimits.high);
  } else {
    applyOption(option, file.getString(option.name, ""), applying);
    return;
  }
  settleOption(option, applying);
}

}  // namespace

OptionKeeper::OptionKeeper(std::string_view configDirectory, const SiteSettings& site, QXLog& log,
                           Published<EngineSettings>& settings, OptionEffects& effects)
    : site_(site),
      log_(log),
      settings_(settings),
      effects_(effects),
      weights_(log),
      file_(log),
      overrides_(site, weights_, log) {
  settings_.set(EngineSettings(site, configDirectory));
}

// ---- Setting and reading

int OptionKeeper::setOption(std::string_view name, std::string_view value) {
  std::string key = lowered(name);
  std::string text(value);
  if (!isSecret(key, text)) debugLog(log_, 5, "External setOption %s => %s\n", key.c_str(), text.c_str());

  const std::lock_guard lock(choices_);
  const bool automatic = value == "auto";
  if (automatic) {
    key = QXOverride::storedName(key);
    overrides_.unsetUser(key);
    text.clear();
    if (overrides_.isKnown(key)) {
      QXOverride::Effective effective = overrides_.effective(key);
      if (!effective.valid) return QX_OK;  // the engine keeps what it has
      text = std::move(effective.value);
    }
    // An empty text could leave things as they are, not as they were in a new engine.
    const Option* option = findOption(key);
    if (text.empty() && option && option->atConstruction) text = option->atConstruction;
  }
  const When when = effects_.initialised() ? When::AtReload : When::Now;
  const int result = set(key, text, when);
  if (automatic || result == QX_ERR_BAD_ARGUMENT) return result;
  if (result == QX_OK)
    if (const int unknown = overrides_.saveUser(key, value); unknown != QX_OK) return unknown;
  // A value that the rule files force on the user holds on, also after one of his that was rejected.
  const QXOverride::Effective effective = overrides_.effective(QXOverride::storedName(key));
  if (effective.valid && effective.source == std::string_view("force")) set(key, effective.value, when);
  return result;
}

int OptionKeeper::set(const std::string& name, std::string_view value, When when) {
  if (!isSecret(name, value)) {
    const int level = name == "auto_config" ? 5 : 8;
    debugLog(log_, level, "setOption :%s: => :%s:\n", name.c_str(), std::string(value).c_str());
  }
  if (name == "auto_config") return weights_.setAutoConfig(value);

  const Option* option = findOption(name);
  if (!option || !canBeSet(*option)) return QX_ERR_BAD_ARGUMENT;
  const std::lock_guard lock(setters_);
  if (when == When::AtReload) pendingOptions_.insert_or_assign(name, std::string(value));
  return apply({{name, std::string(value)}}, when);
}

// Builds the next settings aside, publishes them in one step and tells the services. The
// caller holds setters_. Returns the result of the last value.
int OptionKeeper::apply(const Values& values, When when) {
  const bool now = when == When::Now;
  const auto before = settings_.get();
  EngineSettings next = *before;
  Applying applying{*before, next, site_, log_, effects_.initialised(), now};
  int result = QX_OK;
  bool changed = now;
  for (const auto& [name, value] : values) {
    const Option& option = *findOption(name);
    // A rejected text keeps the level that the log has, whichever option raised it.
    if (name == "dbg_verbose_level") next.log.dbg_verbose_level = log_.verboseLevel();
    result = applyOption(option, value, applying);
    if (now) updateLogLevel(next, log_);
    changed = changed || option.atOnce;
  }
  if (changed) publish(applying);  // otherwise the values were only checked
  return result;
}

void OptionKeeper::publish(Applying& applying) {
  const auto published = std::make_shared<const EngineSettings>(std::move(applying.settings));
  settings_.set(published);
  for (const Service service : applying.services) effects_.refresh(service, *published);
}

void OptionKeeper::change(const std::function<void(EngineSettings&)>& change) {
  const std::lock_guard lock(setters_);
  EngineSettings next = *settings_.get();
  change(next);
  settings_.set(std::move(next));
}

void OptionKeeper::settleTemporaryFolder() {
  const std::lock_guard lock(setters_);
  apply({{"tmpdir", settings_.get()->folders.tmpdir}}, When::Now);
}

int OptionKeeper::getOption(std::string_view name, char* buffer, uint32_t* length) const {
  if (!length || name.empty()) return QX_ERR_BAD_ARGUMENT;
  std::string value;
  if (const int result = overrides_.get(lowered(name), value); result != QX_OK) return result;
  return copyToCaller(value, buffer, *length);
}

// ---- Files and reloads

void OptionKeeper::readFile(const char* file) {
  file_.load(std::filesystem::path(settings_.get()->folders.confdir) / file);
  for (const auto& [name, value] : file_.entries()) {
    // The others are settings of the programs, and one is a password that the log would show.
    if (const Option* option = findOption(name)) setOption(name, asTheSetterTakesIt(*option, value));
  }
}

void OptionKeeper::readOptions() {
  readFile(kConfigurationFile);

  const std::lock_guard lock(setters_);
  const auto before = settings_.get();
  EngineSettings next = *before;
  Applying applying{*before, next, site_, log_, effects_.initialised()};
  for (const Option& option : optionCatalogue()) {
    const auto entry = file_.entries().find(option.name);
    // "auto" is no value, and the option has its own one already.
    if (!isReadAtStartUp(option) || entry == file_.entries().end() || entry->second == "auto") continue;
    readEntry(option, file_, applying);
  }
  next.learning.enable_rule_training = next.rules.enable_rules && next.learning.full_training_weight;
  // Here an explicit level wins over "verbose".
  if (file_.entries().contains("dbg_verbose_level")) log_.setVerboseLevel(next.log.dbg_verbose_level);
  log_.setTarget(next.folders.confdir, next.log.dbg_logfile);
  publish(applying);
}

void OptionKeeper::initialise() {
  const std::lock_guard turn(reloads_);
  const auto isKnown = [this](std::string_view name) { return overrides_.isKnown(name); };
  file_.reportIgnoredLines(isKnown);  // of quellex.conf; a reload reads the debug file in its place
  weights_.setDefaultWeights();
  // When it comes again, the rule files have given this option their own value.
  if (!effects_.initialised()) overrides_.parse_line(kBuiltInOverride);
  passInTurn();
  // Once more: only now do the automatic values see what every option holds.
  passInTurn();
  file_.reportIgnoredLines(isKnown);
  change([](EngineSettings& settings) {
    if (settings.server.netcheck == "auto") settings.server.networkChecks = false;
  });
}

int OptionKeeper::reload() {
  const std::lock_guard turn(reloads_);
  passInTurn();
  return QX_OK;
}

int OptionKeeper::reloadOptions() {
  const std::lock_guard turn(reloads_);
  reloadInTurn();
  return QX_OK;
}

void OptionKeeper::passInTurn() {
  debugLog(log_, 8, "QXOverride: Implicit call to QXOverride::reloadOptions()\n");
  const bool logged = log_.verboseLevel() > 4;
  std::string optionLog;
  for (const std::string& name : overrides_.names()) {
    const std::lock_guard lock(choices_);
    const QXOverride::Effective effective = overrides_.effective(name);
    if (!effective.valid) continue;
    if (!isSecret(name, effective.value)) {
      if (logged) {
        optionLog += "--" + name + "-- --" + effective.value + "-- --" + effective.source + "--\n";
      }
      weights_.setWeight("opt_" + name, effective.value);
    }
    set(name, effective.value, When::AtReload);
  }
  if (logged) writeOptionLog(optionLog);
  reloadInTurn();
}

void OptionKeeper::writeOptionLog(const std::string& text) {
  const std::string path = settings_.get()->folders.temporary + pathSeparator() + kOptionLog;
  if (writeStringToFile(text, path)) return;
  debugLog(log_, 5, "WARNING: QXOverride : qxoptlog: Could not open the file %s for writing\n", path.c_str());
}

void OptionKeeper::reloadInTurn() {
  debugLog(log_, 5, "Reliability : Inside QXEngine::reloadOptions\n");
  effects_.loadAddressLists();
  applyPending();
  readFile(kDebugFile);
  applyPending();
  change([](EngineSettings& settings) {
    if (settings.server.dbg_ruleupdate > 0) settings.server.ruleupdate = settings.server.dbg_ruleupdate;
    // The sender checks need the block-list queries.
    const bool senderChecks = settings.sender.enable_spf && settings.sender.enable_livefeed_sender_repute;
    if (settings.blockLists.sbl_mode == 0 && senderChecks) settings.blockLists.sbl_mode = 1;
  });
  effects_.applyDerivedSettings(*settings_.get());
}

void OptionKeeper::applyPending() {
  const std::lock_guard lock(setters_);
  const Values pending = std::exchange(pendingOptions_, {});
  if (!pending.empty()) apply(pending, When::Now);
}

}  // namespace Quellex
