#include "apps/common/installation.h"

#include "platform/settings_store.h"

namespace Quellex {

std::string install_folder() {
  std::string folder = platform::SettingsKey(kProductKey).readText("ApplicationPath").value_or("");
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  return folder;
}

}  // namespace Quellex
