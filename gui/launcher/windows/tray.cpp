#include "gui/launcher/windows/tray.h"

#include "apps/common/installation.h"
#include "apps/common/program_control.h"
#include "gui/widgets/application.h"

namespace Quellex {

using namespace std::chrono_literals;

Tray::Tray(Launcher& launcher) : launcher_(launcher), icon_(Application::windowIcon()) {
  CreateTrayMenu();
  icon_.setContextMenu(&menu_);
  icon_.setToolTip(Application::title());
  icon_.show();
  connect(&icon_, &QSystemTrayIcon::activated, this, [this](QSystemTrayIcon::ActivationReason reason) {
    if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) launcher_.open("admin");
  });

  // Trays don't tell when the mouse is over an icon.
  tipTimer_.callOnTimeout(this, &Tray::UpdateTrayTip);
  tipTimer_.start(2s);
  minuteTimer_.callOnTimeout(this, [this] { launcher_.tick(std::time(nullptr)); });
  minuteTimer_.start(1min);
}

void Tray::CreateTrayMenu() {
  menu_.setDefaultAction(menu_.addAction("Settings ...", this, [this] { launcher_.open("admin"); }));
  menu_.addSeparator();
  menu_.addAction("Add To Approved Senders", this, [this] { askForSender(SenderLists::Mode::approve); });
  menu_.addAction("Add To Blocked Senders", this, [this] { askForSender(SenderLists::Mode::block); });
  menu_.addSeparator();
  menu_.addAction("View Help", this, [this] { help_.showTopic("help_pp.html"); });
  menu_.addAction("About Tolvane Anti-Spam", this, &Tray::showAbout);
  menu_.addSeparator();
  menu_.addAction("Exit", this, &Tray::exitUnlessMailProgramRuns);
}

void Tray::UpdateTrayTip() {
  const QString tip = IsProxyRunning() ? "POP Proxy - on" : "POP Proxy - off";
  if (tip != icon_.toolTip()) icon_.setToolTip(tip);
}

void Tray::askForSender(SenderLists::Mode mode) {
  senderDialog_ = std::make_unique<SenderDialog>(mode);
  connect(senderDialog_.get(), &QDialog::accepted, this, [this, mode] {
    worker_.run([this, mode,
                 text = senderDialog_->text()](std::stop_token) { return launcher_.AddSender(text, mode); },
                this,
                [](const std::string& failure) {
                  if (!failure.empty()) showNotice({.text = failure, .kind = Notice::Kind::error});
                });
  });
  bringToFront(*senderDialog_);
}

void Tray::showAbout() {
  if (!aboutDialog_) aboutDialog_ = std::make_unique<AboutDialog>();
  bringToFront(*aboutDialog_);
}

void Tray::exitUnlessMailProgramRuns() {
  if (!platform::hasReceiver(kMailProgramClass)) return Application::exit(0);
  showNotice({.text = "Please close Outlook Express to shutdown the Tolvane Anti-Spam plugin.",
              .kind = Notice::Kind::error});
}

}  // namespace Quellex
