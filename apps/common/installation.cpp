#include "apps/common/installation.h"

#include "platform/process.h"
#include "platform/settings_store.h"

namespace Quellex {

std::string install_folder() {
  std::string folder = platform::SettingsKey(kProductKey).readText("ApplicationPath").value_or("");
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  return folder;
}

std::string program_folder() {
  const std::string folder = install_folder();
  return folder.empty() ? platform::ownProgramFolder() : folder;
}

}  // namespace Quellex
