#pragma once

#include <string>

#include "engine/base/site_settings.h"
#include "gui/common/list_files.h"
#include "gui/common/messenger.h"
#include "gui/common/procedures.h"
#include "gui/common/proxy_conf.h"

namespace Quellex::admin {

enum class SenderFile { approved, blocked, ignored, mine };

struct StartFlags {
  bool InstallFlag = false;  // "-install": the first start after the installation
  bool HideFlag = false;     // "-hide": only the icon is shown
};

StartFlags ParseCommandLine(const CommandLine& commandLine);

// What the whole program shares. It belongs to the windows' thread.
struct AdminState {
  explicit AdminState(Messenger& messenger);

  // Reads the settings, and takes over what an earlier release or the installation has left. False when
  // there are no settings to be had. A sender list is read when it is first needed.
  bool InitializeObjects();
  // Notes that the first start after the installation is over.
  void CheckOEWizardFirstRun();

  AddressList& list(SenderFile file);

  Messenger& user;
  const std::string folder;  // of the installation, with "/" at the end
  const SiteSettings site;
  bool InstallFlag = false;  // while it is set, each new options window restarts the proxy
  int OEMajorVersion = 5;
  QXProxyConf ProxyConf;
  AddressList ApprovedList{user}, BlockedList{user}, IgnoredList{user}, MyAddressList{user};
  std::string WebBase;  // "http://" and the maker's web host
};

// "6.05.01.07", or "6.05.0000" without build and revision. Empty for a file without a version.
std::string GetFileVersion(const std::string& path);
void LogFileVersions();

}  // namespace Quellex::admin
