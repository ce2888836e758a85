/*
 * Starts the program once per user interface and keeps it running in the event loop. Main() first
 * claims the message box under kAdminClass; when that name is in use, it asks the running program
 * to show its window and ends. Otherwise run() initializes the shared session, then builds the
 * window, the scan timer and the tray icon on top of it, and the message box later brings further
 * requests to show the window.
 */
#include <QPointer>
#include <QTimer>
#include <cerrno>

#include "apps/common/installation.h"
#include "gui/admin/model/folder_scan.h"
#include "gui/admin/model/texts.h"
#include "gui/admin/options_window.h"
#include "gui/admin/tray_icon.h"
#include "gui/common/console_log.h"
#include "gui/widgets/application.h"
#include "gui/widgets/elements.h"

// The administration program: the options window, and an icon in the tray that outlives it.
namespace Quellex::admin {
namespace {

constexpr const char* kShow = "show";

// The window is built anew when its close box has destroyed it.
class OptionsWindow {
 public:
  explicit OptionsWindow(Session& session) : session_(session), window_(new frmMain(session)) {}
  ~OptionsWindow() { delete window_; }

  void show() {
    // QPointer becomes null by itself when the window is destroyed, so this test and the delete in
    // the destructor never meet a stale pointer.
    if (window_ == nullptr) window_ = new frmMain(session_);
    bringToFront(*window_);
  }

 private:
  Session& session_;
  QPointer<frmMain> window_;
};

int run(Application& application, const StartFlags& flags, std::unique_ptr<platform::MessageBox> inbox) {
  Session session;
  session.state.InstallFlag = flags.InstallFlag;
  // Has to succeed before OptionsWindow is built, because its constructor creates a frmMain on
  // this session at once, even with HideFlag set.
  if (!session.state.InitializeObjects()) {
    session.boxes.tell({"Problem initializing objects"});
    return 1;
  }
  OptionsWindow options(session);
  QTimer OEScanTimer;
  QObject::connect(&OEScanTimer, &QTimer::timeout, [&session] { scanIfDue(session.state); });
  // Decided once, at the start; from then on each tick leaves it to scanIfDue() whether a scan
  // runs.
  if (scansOnSchedule(session.state)) OEScanTimer.start(kScanTick);
  if (!flags.HideFlag) options.show();

  const frmStartup tray(session, [&options] { options.show(); });
  if (inbox) {
    application.receive(std::move(inbox), [&options](const platform::ProgramMessage& message) {
      if (message.name == kShow) options.show();
    });
  }
  ShellOpen("qxserve", "1", session.state.folder);  // a second one ends by itself
  WriteLog("Loaded Startup Form");
  return application.exec();
}

int Main(int count, char** arguments) {
  const StartFlags flags = ParseCommandLine(CommandLine(count, arguments));
  auto inbox = platform::MessageBox::open(kAdminClass);
  // errno is read before another call can change it. Failures other than a name in use don't stop
  // the start: the program then runs without an inbox.
  if (!inbox && errno == EADDRINUSE) {
    const bool shown = !flags.HideFlag && platform::postMessage(kAdminClass, {kShow});
    WriteLog(shown ? "lReturn = 1" : "lReturn = 0");
    return 0;
  }
  Application application(count, arguments, qt(kProgramTitle), "admin");
  if (!application.requireDisplay()) return 1;

  LogFileVersions();
  WriteLog("Admin Console Startup");
  const int exitCode = run(application, flags, std::move(inbox));
  WriteLog("Application End");
  return exitCode;
}

}  // namespace
}  // namespace Quellex::admin

int main(int count, char** arguments) { return Quellex::admin::Main(count, arguments); }
