#pragma once

#include <QMenu>
#include <QSystemTrayIcon>
#include <QTimer>

#include "gui/launcher/launcher.h"
#include "gui/launcher/windows/dialogs.h"
#include "gui/widgets/html_help.h"
#include "gui/widgets/message_boxes.h"
#include "gui/widgets/worker.h"

namespace Quellex {

// The icon with its menu, and the launcher's clock. Without a tray the icon comes when one does.
class Tray : public QObject {
 public:
  explicit Tray(Launcher& launcher);

 private:
  void CreateTrayMenu();
  void UpdateTrayTip();
  void askForSender(SenderLists::Mode mode);
  void showAbout();
  void exitUnlessMailProgramRuns();

  Launcher& launcher_;
  MessageBoxes boxes_;
  HTMLHelp help_{boxes_};
  std::unique_ptr<SenderDialog> senderDialog_;
  std::unique_ptr<AboutDialog> aboutDialog_;
  QMenu menu_;
  QSystemTrayIcon icon_;
  QTimer tipTimer_;
  QTimer minuteTimer_;
  Worker worker_;
};

}  // namespace Quellex
