#include "apps/common/installation.h"
#include "gui/qxfetch/windows/updater_windows.h"
#include "gui/widgets/application.h"

// The updater: it runs once, and tells how that went in its windows and in updates.log.
int main(int, char** arguments) {
  using namespace Quellex;
  auto box = platform::MessageBox::open(kUpdaterClass);
  if (!box) return 0;

  int count = 1;  // it takes no arguments
  Application application(count, arguments, "Tolvane Anti-Spam", "product");
  application.receive(std::move(box));
  UpdaterWindows windows(application.hasDisplay());
  runUpdater(program_folder(), windows, Application::endToken());
  return 0;
}
