#include <algorithm>
#include <cstdio>
#include <thread>

#include "engine/base/text.h"
#include "gui/boxsweep/scan/scan_run.h"
#include "gui/boxsweep/status_window.h"
#include "gui/common/procedures.h"
#include "gui/widgets/application.h"
#include "platform/code_page.h"
#include "platform/process.h"

// The folder scanner: one run, then it ends. With "-show" a window lists how far it is; without a
// display the lines are printed.
namespace Quellex {
namespace {

void scanUnseen() {
  runScan({}, [](const std::string&) {});
}

void scanWithWindow(char** arguments, platform::FileLock& claim) {
  int count = 1;  // none of them is Qt's
  Application application(count, arguments, "Tolvane Anti-Spam", "product");
  if (!application.hasDisplay()) {
    runScan(
        {}, [](const std::string& line) { std::puts(platform::printableText(line).c_str()); },
        Application::endToken());
    return;
  }
  frmStatus window;
  const auto ToList = [&](const std::string& line) {
    QMetaObject::invokeMethod(&window, [&window, line] { window.ToList(QString::fromStdString(line)); });
  };
  // Joined before the window goes: closing that does not end the run.
  const std::jthread run([&] {
    runScan({}, ToList, Application::endToken());
    claim.release();  // a window that stays open stops no later scan
    QMetaObject::invokeMethod(&window, [&] { window.scanEnded(); });
  });
  QObject::connect(&window, &QDialog::finished, &application, &QApplication::quit);
  window.show();
  Application::exec();
}

}  // namespace
}  // namespace Quellex

int main(int count, char** arguments) {
  using namespace Quellex;
  platform::returnFreedMemory();
  platform::FileLock claim = claimScan();
  if (!claim) return 0;
  const CommandLine commandLine(count, arguments);
  if (std::ranges::any_of(commandLine.arguments(),
                          [](const auto& word) { return equalNoCase(word, "-show"); })) {
    scanWithWindow(arguments, claim);
  } else {
    scanUnseen();
  }
  return 0;
}
