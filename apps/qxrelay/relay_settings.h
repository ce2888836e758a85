#pragma once

#include <array>
#include <memory>
#include <string>

#include "apps/common/http_proxy.h"
#include "apps/common/logger.h"
#include "apps/common/sender_lists.h"
#include "apps/qxrelay/proxy_config.h"
#include "engine/base/published.h"

namespace Quellex {

// What the user has set, as of one moment.
struct RelaySnapshot {
  ProxyConfig config;
  SenderLists lists;
  std::string digestWord;
  SiteSettings::Webmail webmail;
  HttpProxy httpProxy;
};

// Reads the user's settings and sender lists and follows their changes. One thread loads, any may
// read.
class RelaySettings {
 public:
  // What the command line says wins over the files and the settings store.
  RelaySettings(OptionStore commandLine, Logger& logger);

  // Reads everything again when one of the files has changed, or always when the user wants that.
  void refresh();

  std::shared_ptr<const RelaySnapshot> current() const { return current_.get(); }

 private:
  struct Files {
    std::string config;
    FileStamp configStamp;
    std::array<FileStamp, 2> listStamps;
  };

  static Files lookAtFiles(const ProxyConfig& config);
  ProxyConfig load_config();
  void load();

  const OptionStore commandLine_;
  Logger& logger_;
  Files files_;              // as they were before they were read
  bool configFound_ = true;  // what the log knows of quellex.conf
  std::string siteProblem_;  // and of site.conf
  Published<RelaySnapshot> current_;
};

}  // namespace Quellex
