#pragma once

#include <memory>

#include "gui/admin/model/settings_form.h"
#include "gui/common/test_support.h"

namespace Quellex::admin {

// The program's models on a settings file of the test's own.
class ModelTest : public InstallFolderTest {
 protected:
  // Of a repeated key the last line counts, so `settings` may have its own port.
  void start(const std::string& settings = {}) { startWith("listen_port = 1110\n" + settings + "\n"); }

  void startWith(const std::string& file) {
    write("conf/quellex.conf", file);
    state_ = std::make_unique<AdminState>(user_);
    ASSERT_TRUE(state_->InitializeObjects());
    form_ = std::make_unique<SettingsForm>(*state_);
    form_->PopulateForm();
  }

  // As the file has it now.
  std::string stored(std::string_view key) const {
    Conf file;
    file.ConfigFile(pathOf("conf/quellex.conf"));
    file.Load();
    return file.Exists(key) ? file.GetValue(key) : "(missing)";
  }

  const Value& shown(std::string_view control) const { return form_->value(settingOf(control)); }
  void type(std::string_view control, const std::string& text, bool second = false) {
    form_->setText({&settingOf(control), second}, text);
  }
  void turn(std::string_view control, bool on) { form_->setOn(settingOf(control), on); }

  std::unique_ptr<AdminState> state_;
  std::unique_ptr<SettingsForm> form_;
};

}  // namespace Quellex::admin
