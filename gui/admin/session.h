#pragma once

#include <QObject>
#include <QTimer>

#include "gui/admin/model/list_editor.h"
#include "gui/admin/model/proxy_control.h"
#include "gui/admin/model/settings_form.h"
#include "gui/widgets/html_help.h"
#include "gui/widgets/message_boxes.h"
#include "gui/widgets/worker.h"

namespace Quellex::admin {

// What outlives the windows: the models, the proxy's state, and what both the options window and the tray
// ask for. Nothing here waits; the signals tell what came of it.
class Session : public QObject {
  Q_OBJECT

 public:
  Session();

  std::string_view proxyState() const { return proxyState_; }
  bool proxyRuns() const { return proxyState_ == kServiceRunning; }
  // While it is being started or stopped, nobody may ask for either.
  bool proxyBusy() const { return proxyBusy_; }

  // SaveFormFields(), and the daemon goes by what was saved.
  bool saveSettings();

  // Saves the settings first.
  void ProxyStart(ListRow::Tells afterwards);
  void stopProxy();
  void restartProxy();
  void scanNow();

  void tell(ListRow::Tells whom);
  // Has the desktop show a file or a web address.
  void open(const std::string& what);
  // Whether site.conf names the maker's web host. If not, the user is told.
  bool hasWebHost();

  MessageBoxes boxes;
  AdminState state{boxes};
  SettingsForm form{state};
  HTMLHelp help{boxes};
  QString lastChosenFile;  // for import and export
  Worker worker;           // the last of these: its jobs use the others

 signals:
  void formChanged();
  void fieldRefused(Quellex::admin::SettingsForm::Field field);
  void proxyChanged();
  // What other programs keep, lists and counts, is worth another look.
  void lookAgain();

 private:
  using ProxyWork = std::function<bool(const ProxyControl&, const std::stop_token&)>;

  void controlProxy(ProxyWork work, std::function<void(bool succeeded)> done);
  void watchProxy();

  QTimer proxyWatch_;
  std::string_view proxyState_;
  bool proxyBusy_ = false;
};

}  // namespace Quellex::admin
