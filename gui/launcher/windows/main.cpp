#include <cerrno>
#include <cstring>

#include "apps/common/installation.h"
#include "apps/common/remote_box.h"
#include "gui/launcher/windows/tray.h"
#include "gui/widgets/application.h"

// The tray program: it starts the daemon, shows whether the proxy runs, and schedules the folder scan.
int main(int, char** arguments) {
  using namespace Quellex;
  const std::string folder = program_folder();
  Launcher launcher(folder);
  launcher.log("WinMain: ApplicationPath = " + folder);
  auto box = platform::MessageBox::open(kLauncherClass);
  if (!box) {
    if (errno != EADDRINUSE) launcher.log("Error: Could not start: " + std::string(std::strerror(errno)));
    return 0;
  }

  int count = 1;  // it takes no arguments
  Application application(count, arguments, "Tolvane Anti-Spam", "product");
  if (!application.requireDisplay()) return 0;
  application.receive(std::move(box), [](const platform::ProgramMessage& message) {
    if (const auto remote = RemoteBox::in(message))
      showNotice({.text = remote->text, .title = remote->title, .kind = Notice::Kind::error});
  });
  Tray tray(launcher);
  launcher.start();
  Application::exec();
  if (Application::ending()) launcher.log("WM_DESTROY");  // closed from outside
  return 0;
}
