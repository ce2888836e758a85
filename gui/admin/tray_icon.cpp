#include "gui/admin/tray_icon.h"

#include "gui/admin/entry_dialog.h"
#include "gui/admin/model/texts.h"
#include "gui/widgets/application.h"
#include "gui/widgets/elements.h"

namespace Quellex::admin {

frmStartup::frmStartup(Session& session, const std::function<void()>& showOptions) : session_(session) {
  const auto item = [this](std::string_view name, std::string_view caption, auto action) {
    return named(name, Popup.addAction(qt(caption), this, action));
  };
  item("AdminConsole", "Admin Console", showOptions);
  mnuStart = item("mnuStart", kStartProxy, [this] {
    session_.ProxyStart(ListRow::Tells::nobody);
    session_.state.CheckOEWizardFirstRun();
  });
  mnuStop = item("mnuStop", kStopProxy, [this] { session_.stopProxy(); });
  Popup.addSeparator();
  item("mnuAddApprovedSender", "Add to Approved Senders", [this] { addSender("ApprovedSenders"); });
  item("mnuAddBlockedSender", "Add Blocked Senders", [this] { addSender("BlockedSenders"); });
  Popup.addSeparator();
  item("Help", "Help", [this] { session_.help.showTopic(std::string(kContentsTopic)); });
  Popup.addSeparator();
  item("About", "About", [this] { showAbout(); });
  Popup.addSeparator();
  mnuExit = item("mnuExit", "Exit", &Application::end);

  connect(&Popup, &QMenu::aboutToShow, this, &frmStartup::lockWhileModal);
  connect(&session, &Session::proxyChanged, this, &frmStartup::showProxyState);
  connect(&icon_, &QSystemTrayIcon::activated, this, [showOptions](QSystemTrayIcon::ActivationReason reason) {
    if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) showOptions();
  });
  showProxyState();
  icon_.setIcon(QApplication::windowIcon());
  icon_.setContextMenu(&Popup);
  icon_.show();
}

frmStartup::~frmStartup() {
  icon_.hide();
  delete about_;
}

void frmStartup::showProxyState() {
  const std::string_view state = session_.proxyState();
  icon_.setToolTip(qt(QXTray_Message(state)));
  if (state == kServiceRunning || state == kServiceStopped) {
    mnuStart->setVisible(state == kServiceStopped);
    mnuStop->setVisible(state == kServiceRunning);
  }
  lockWhileModal();
}

// Some trays show the menu themselves, and know nothing of a dialog that waits for its answer.
void frmStartup::lockWhileModal() {
  const bool locked = QApplication::activeModalWidget() != nullptr;
  for (QAction* action : Popup.actions()) {
    const bool busy = session_.proxyBusy() && (action == mnuStart || action == mnuStop);
    action->setEnabled(action == mnuExit || !(locked || busy));
  }
}

void frmStartup::addSender(std::string_view page) {
  const ListRow& list = *listOf(page);
  const auto editor = ListEditor::create(list, session_.state, session_.form);
  EntryDialog(list, *editor, {}, nullptr).exec();
  session_.tell(editor->takeNews());
  emit session_.lookAgain();
}

void frmStartup::showAbout() {
  if (about_ == nullptr) {
    about_ = new frmAboutTolvane(session_.worker, nullptr);
    about_->setAttribute(Qt::WA_DeleteOnClose);
  }
  bringToFront(*about_);
}

}  // namespace Quellex::admin
