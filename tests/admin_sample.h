#pragma once

#include <QTemporaryDir>
#include <string>

#include "apps/common/installation.h"
#include "platform/file.h"
#include "platform/settings_store.h"

namespace Quellex::admin {

// An installation with the example settings and nothing else, for as long as the object lives. Create it
// before the Session.
class SampleInstallation {
 public:
  SampleInstallation() {
    qputenv("QUELLEX_HOME", folder_.path().toLocal8Bit());
    platform::SettingsKey(kProductKey).writeText("ApplicationPath", pathOf(""));
    platform::createFolders(pathOf("conf"));
    platform::copyFile(QUELLEX_SOURCE "/examples/conf/quellex.conf", pathOf("conf/quellex.conf"));
  }

  std::string pathOf(const std::string& name) const { return folder_.path().toStdString() + "/" + name; }

 private:
  QTemporaryDir folder_;
};

}  // namespace Quellex::admin
