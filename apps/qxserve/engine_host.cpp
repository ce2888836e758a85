#include "apps/qxserve/engine_host.h"

#include "apps/common/engine_settings.h"
#include "engine/api/qxcore.h"
#include "engine/base/text.h"

namespace Quellex {

EngineHost::EngineHost(const std::string& installFolder, LogFile& log, TellUser tellUser)
    : log_(log),
      tellUser_(tellUser),
      configDir_(installFolder + "conf/"),
      configFile_(configDir_ + "quellex.conf") {}

EngineHost::~EngineHost() { QX_destructor(engine_); }

void EngineHost::InitializeQXEngine(std::string& problem) {
  log_.write("InitializeQXEngine");
  const SiteSettingsResult site = readSiteSettings(configDir_ + "site.conf");
  for (const std::string& text : {site.error, site.warning}) {
    if (!text.empty()) log_.write(text);
  }
  site_ = site.settings;

  // The stamp comes first: a file that is written while it is read then counts as changed.
  stamp_.set(file_stamp(configFile_));
  config_.set(readConfig());
  log_.write("config_dir = " + configDir_ + "\nInitializing QX Engine ...");

  engine_ = QX_constructor("Outlook", configDir_.c_str());
  if (engine_ == nullptr) {
    problem = "The scoring engine could not be created.";
    log_.write("Error: Failed to create engine");
  } else {
    QX_setAlarmCallback(engine_, hearAlarm, this);
    passSettings();
    const int result = QX_initialize(engine_);
    if (result != QX_OK) {
      problem = result == QX_ERR_DIRECTORY ? "Invalid Configuration Directory." : "Unknown Error occured.";
      log_.write("Error: Failed to initialize engine::" + intToString(result));
    }
  }
  if (!site.error.empty()) problem += " " + site.error;
  log_.write("Done initializing engine");
}

void EngineHost::hearAlarm(void* host, const char* text) {
  const auto& self = *static_cast<EngineHost*>(host);
  self.log_.write(std::string("Error: ") + text);
  self.tellUser_(text);
}

void EngineHost::reloadIfChanged() {
  if (file_stamp(configFile_) == *stamp_.get()) return;
  const std::lock_guard lock(reload_);
  const FileStamp stamp = file_stamp(configFile_);
  if (stamp == *stamp_.get()) return;  // another thread has just done it

  const std::shared_ptr<DesktopConfig> config = readConfig();
  QXEngineReload();
  log_.write("Done reloading.");
  // Published last, so that no request goes on with the old settings meanwhile.
  config_.set(config);
  stamp_.set(stamp);
}

std::shared_ptr<DesktopConfig> EngineHost::readConfig() const {
  auto config = std::make_shared<DesktopConfig>();
  // This setting keeps its last value when its line is gone from the file.
  config->extrainfo_verbose_level = this->config()->extrainfo_verbose_level;
  read_config_file(configFile_, *config);
  return config;
}

void EngineHost::passSettings() {
  // A line that is gone gives its option back to the engine.
  for (auto& [name, value] : options_) value = "auto";
  for (auto& [name, value] : engineOptions(settingsOfFile(configFile_), site_)) options_[name] = value;
  passOptions(options_,
              [this](const char* name, const char* value) { return QX_setOption(engine_, name, value); });
}

void EngineHost::QXEngineReload() {
  log_.write("QXEngineReload");
  if (engine_ == nullptr) {
    log_.write("Error: Engine not already loaded");
    return;
  }
  passSettings();

  log_.write("Reload options");
  const int result = QX_reloadOptions(engine_);
  if (result != QX_OK) log_.write("Error: Failed to reload engine::" + intToString(result));
}

}  // namespace Quellex
