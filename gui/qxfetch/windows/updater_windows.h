#pragma once

#include <QElapsedTimer>
#include <QMainWindow>
#include <memory>

#include "gui/qxfetch/update_run.h"

namespace Quellex {

class ProgressWindow;

// The updater's questions and its progress, on the screen. Without a display every answer is No.
class UpdaterWindows : public UpdateUser {
 public:
  explicit UpdaterWindows(bool hasDisplay);
  ~UpdaterWindows() override;

  Answer ask(Question question) override;
  bool confirm(const std::string& text) override;
  void tell(const std::string& text) override;
  void showProgress(const std::string& label, int percent) override;
  void endProgress() override;

 private:
  bool userIsThere() const;

  const bool hasDisplay_;
  QMainWindow frame_;  // holds the menu; nothing shows it
  std::unique_ptr<ProgressWindow> progress_;
  QElapsedTimer sincePaint_;
};

}  // namespace Quellex
