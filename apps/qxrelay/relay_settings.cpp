#include "apps/qxrelay/relay_settings.h"

#include <cstdio>
#include <utility>

#include "apps/common/installation.h"
#include "engine/base/site_settings.h"
#include "platform/settings_store.h"

namespace Quellex {

namespace {

// Empty when the user wants none to be read.
std::string configPath(const ProxyConfig& config) {
  const std::string& file = config.config_file;
  return file.empty() || file.starts_with('/') ? file : config.config_dir + "/" + file;
}

}  // namespace

RelaySettings::RelaySettings(OptionStore commandLine, Logger& logger)
    : commandLine_(std::move(commandLine)), logger_(logger) {
  load();
}

RelaySettings::Files RelaySettings::lookAtFiles(const ProxyConfig& config) {
  const std::string path = configPath(config);
  return {.config = path,
          .configStamp = file_stamp(path),
          .listStamps = {file_stamp(config.config_dir + "/approved_senders"),
                         file_stamp(config.config_dir + "/blocked_senders")}};
}

ProxyConfig RelaySettings::load_config() {
  ProxyConfig config;
  config.apply_options(commandLine_);
  const bool readsFile = !config.config_file.empty();
  const auto stored = platform::SettingsKey(kProductKey).readText("ConfDirectory");
  if (readsFile && stored && !stored->empty() && !commandLine_.has("-D") &&
      !commandLine_.has("--config_dir")) {
    config.config_dir = *stored;
  }

  files_ = lookAtFiles(config);
  if (readsFile) {
    const ProxyConfig place = config;
    const bool found = read_config_file(files_.config, config);
    if (std::exchange(configFound_, found) && !found)
      logger_.log(Logger::Level::warning, "Could not read " + files_.config + ", so defaults count.");
    config.apply_options(commandLine_);
    config.config_dir = place.config_dir;
    config.config_file = place.config_file;
    config.connection_limit = 20;
  }
  // Mail servers trust this machine, so the proxy must not pass on what comes from others.
  config.bind_address = "127.0.0.1";
  return config;
}

void RelaySettings::load() {
  const std::string configBefore = files_.config;
  RelaySnapshot next;
  next.config = load_config();
  if (files_.config != configBefore) {
    std::printf("config_dir = %s\n", next.config.config_dir.c_str());
    logger_.log(Logger::Level::information, "Configuration directory: " + files_.config);
  }
  next.lists.load(next.config.config_dir);
  const SiteSettingsResult site = readSiteSettings(next.config.config_dir + "/site.conf");
  next.digestWord = site.settings.digestWord;
  next.webmail = site.settings.webmail;
  next.httpProxy.use = next.config.use_proxy_server;
  next.httpProxy.setHost(next.config.proxy_host);
  next.httpProxy.setLogin(next.config.proxy_userpwd, site.settings.passwordKey);
  const std::string problem = site.error.empty() ? site.warning : site.error;
  if (problem != siteProblem_) logger_.log(Logger::Level::warning, problem);
  siteProblem_ = problem;
  current_.set(std::move(next));
}

void RelaySettings::refresh() {
  const auto known = current();
  const Files files = lookAtFiles(known->config);
  const bool listsChanged = files.listStamps != files_.listStamps;
  const bool configChanged = files.configStamp != files_.configStamp;
  if (listsChanged) std::puts("Reloading BA");
  if (configChanged) std::puts("Reload quellex.conf");
  if (listsChanged || configChanged || known->config.dynamic_conf) load();
}

}  // namespace Quellex
