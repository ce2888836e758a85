#pragma once

#include <QMenu>
#include <QPointer>
#include <QSystemTrayIcon>

#include "gui/admin/about_box.h"
#include "gui/admin/session.h"

namespace Quellex::admin {

// The program's icon in the tray, with its menu. Without a tray it waits for one.
class frmStartup : public QObject {
 public:
  frmStartup(Session& session, const std::function<void()>& showOptions);
  ~frmStartup() override;

 private:
  void showProxyState();
  void lockWhileModal();
  void addSender(std::string_view page);
  void showAbout();

  Session& session_;
  QMenu Popup;
  QAction* mnuStart;
  QAction* mnuStop;
  QAction* mnuExit;
  QSystemTrayIcon icon_;
  QPointer<frmAboutTolvane> about_;
};

}  // namespace Quellex::admin
