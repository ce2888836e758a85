#include "apps/qxserve/engine_host.h"

#include "apps/common/http_proxy.h"
#include "engine/api/qxcore.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

struct FixedOption {
  const char* name;
  const char* value;
  bool fromTheStart;  // else only when settings are passed on again
};

constexpr FixedOption kFixedOptions[] = {
    {"extended_rules", "no", true},
    {"extended_rules2", "no", true},
    {"enable_fingerprint_cache", "no", true},
    {"enable_domain_cache", "no", true},
    {"enable_spamcompiler", "no", true},
    {"enable_spamcompiler_cache", "no", false},
    {"scan_attachments", "yes", true},
    {"enable_legitrepute_cache", "no", true},
    {"prodcode", "1", true},
    {"client_product", "QXPlenWin", true},
    {"client_product_version", "4.0.0.0", true},
};

}  // namespace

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
    for (const FixedOption& option : kFixedOptions) {
      if (option.fromTheStart) QX_setOption(engine_, option.name, option.value);
    }
    for (const auto& [name, value] : config()->derivedOptions)
      QX_setOption(engine_, name.c_str(), value.c_str());
    // Without a value in the file the engine alone would learn nothing by itself until the next reload.
    QX_setOption(engine_, "auto_training_threshold", config()->auto_training_threshold.c_str());
    passProxySettings(*config());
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
  QXEngineReload(*config);
  log_.write("Done reloading.");
  // Published last, so that no request goes on with the old settings meanwhile.
  config_.set(config);
  stamp_.set(stamp);
}

std::shared_ptr<DesktopConfig> EngineHost::readConfig() const {
  auto config = std::make_shared<DesktopConfig>();
  config->livefeed = site_.liveFeed;
  // This one keeps its last value when its line is gone.
  config->extrainfo_verbose_level = this->config()->extrainfo_verbose_level;
  read_config_file(configFile_, *config);
  return config;
}

// Empty values switch the proxy off: the engine has read those of the file by itself.
void EngineHost::passProxySettings(const DesktopConfig& config) {
  HttpProxy proxy{.use = config.use_proxy_server,
                  .server = config.proxy_server,
                  .port = config.proxy_port,
                  .user = {},
                  .password = {}};
  proxy.setHost(config.proxy_host);
  proxy.setLogin(config.proxy_userpwd, site_.passwordKey);

  const bool hasServer = proxy.use && !proxy.server.empty();
  const bool hasUser = proxy.use && !proxy.user.empty();
  const std::string host = hasServer ? proxy.server + ':' + proxy.port : "";
  const std::string login = hasUser ? proxy.user + ':' + proxy.password : "";
  QX_setOption(engine_, "proxy_host", host.c_str());
  QX_setOption(engine_, "proxy_userpwd", login.c_str());
}

void EngineHost::QXEngineReload(const DesktopConfig& config) {
  log_.write("QXEngineReload");
  if (engine_ == nullptr) {
    log_.write("Error: Engine not already loaded");
    return;
  }
  for (const FixedOption& option : kFixedOptions) QX_setOption(engine_, option.name, option.value);
  for (const auto& [name, value] : config.engineOptions()) {
    QX_setOption(engine_, name.c_str(), value.c_str());
  }
  passProxySettings(config);

  log_.write("Reload options");
  const int result = QX_reloadOptions(engine_);
  if (result != QX_OK) log_.write("Error: Failed to reload engine::" + intToString(result));
}

}  // namespace Quellex
