#pragma once

#include <string>
#include <vector>

#include "apps/common/installation.h"
#include "gui/common/messenger.h"
#include "platform/settings_store.h"
#include "platform/test_support.h"

namespace Quellex {

struct RecordingMessenger : Messenger {
  void tell(const Notice& notice) override {
    texts.push_back(notice.text);
    titles.push_back(notice.title);
  }

  std::vector<std::string> texts;
  std::vector<std::string> titles;
};

// Gives each test a settings store and an install folder of its own, both in `home_`.
class InstallFolderTest : public platform::UserFolderTest {
 protected:
  void SetUp() override {
    UserFolderTest::SetUp();
    ASSERT_TRUE(platform::createFolders(pathOf("conf")));
    ASSERT_TRUE(platform::SettingsKey(kProductKey).writeText("ApplicationPath", pathOf("")));
  }

  void write(const std::string& name, std::string_view bytes) {
    ASSERT_TRUE(platform::writeFile(pathOf(name), bytes));
  }
  std::string read(const std::string& name) const {
    std::string bytes;
    return platform::readFile(pathOf(name), bytes) ? bytes : "(missing)";
  }

  RecordingMessenger user_;
};

}  // namespace Quellex
