#include "gui/widgets/application.h"

#include <QWidget>
#include <cstdio>

#include "gui/widgets/icons.h"

namespace Quellex {
namespace {

constexpr const char* kPlatform = "QT_QPA_PLATFORM";

std::stop_source endRequests;

// Qt aborts when it reaches no display. With "offscreen" as its last choice it goes on, and the program
// decides what follows. Tells whether the user had made a choice of their own.
bool offerFallback() {
  if (!qEnvironmentVariableIsEmpty(kPlatform)) return true;
  QByteArray choices;
  if (!qEnvironmentVariableIsEmpty("DISPLAY")) choices += "xcb;";
  if (!qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY")) choices += "wayland;";
  qputenv(kPlatform, choices + "offscreen");
  return false;
}

}  // namespace

Application::Application(int& count, char** arguments, bool platformGiven)
    : QApplication(count, arguments), hasDisplay_(platformGiven || platformName() != "offscreen") {
  if (!platformGiven) qunsetenv(kPlatform);  // the programs that this one starts choose for themselves
}

Application::Application(int& count, char** arguments, const QString& title, const QString& iconName)
    : Application(count, arguments, offerFallback()) {
  title_ = title;
  setWindowIcon(icon(iconName));
  setQuitOnLastWindowClosed(false);
  signalWatcher_ = std::thread([this] {
    stopSignals().wait();
    end();
  });
}

Application::~Application() {
  if (box_) {
    box_->quit();
    receiver_.join();
  }
  stopSignals().stop();
  signalWatcher_.join();
}

bool Application::requireDisplay() const {
  if (!hasDisplay_) std::fprintf(stderr, "%s: there is no display to open.\n", qUtf8Printable(title_));
  return hasDisplay_;
}

void Application::receive(std::unique_ptr<platform::MessageBox> box, MessageHandler handler) {
  box_ = std::move(box);
  receiver_ = std::thread([this, handler = std::move(handler)] {
    box_->run([&](const platform::ProgramMessage& message) {
      if (message.name == "close") {
        end();
      } else if (handler) {
        QMetaObject::invokeMethod(this, std::bind_front(handler, message), Qt::QueuedConnection);
      }
      return 0;
    });
  });
}

QString Application::title() {
  const auto* application = dynamic_cast<Application*>(instance());
  return application != nullptr ? application->title_ : applicationName();
}

int Application::exec() { return ending() ? 0 : QApplication::exec(); }

std::stop_token Application::endToken() { return endRequests.get_token(); }

void Application::end() {
  endRequests.request_stop();
  // Not quit(): that asks the windows, and one with a question open may refuse.
  QMetaObject::invokeMethod(
      instance(), [] { exit(0); }, Qt::QueuedConnection);
}

void bringToFront(QWidget& window) {
  window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
  window.show();
  window.raise();
  window.activateWindow();
}

}  // namespace Quellex
