// How long the options window is busy with a list of 100,000 senders, drawing included. It needs no display.
// With an argument the senders have that name, such as "jörg" in place of "sender".

#include <QApplication>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QListView>
#include <QPushButton>
#include <cstdio>
#include <ctime>

#include "engine/base/text.h"
#include "gui/admin/options_window.h"
#include "tests/admin_sample.h"

namespace Quellex::admin {
namespace {

constexpr int kSenders = 100'000;

std::string manySenders(const char* name) {
  std::string text;
  for (int i = 0; i < kSenders; ++i)
    text += formatString("%s%u@host%d.example\r\n", name, i * 2654435761u, i % 977);
  return text;
}

int run(const char* name) {
  const SampleInstallation home;
  platform::writeFile(home.pathOf("many.txt"), manySenders(name));
  Session session;
  if (!session.state.InitializeObjects()) return 1;
  session.state.BlockedList.Import(home.pathOf("many.txt"));
  session.state.BlockedList.Clear();
  // As if another program had written it: the page has to read it.
  platform::copyFile(home.pathOf("conf/blocked_senders"), home.pathOf("conf/blocked_senders"));
  frmMain window(session);
  window.show();
  QApplication::processEvents();

  QElapsedTimer clock;
  std::clock_t busy = 0;
  const auto restart = [&] {
    clock.start();
    busy = std::clock();
  };
  const auto list = [&] { return window.findChild<QListView*>("lstBlockedSenders"); };
  const auto measure = [&](const char* what, int rows, const auto& action) {
    restart();
    action();
    while (list()->model()->rowCount() != rows) QApplication::processEvents();
    window.grab();
    std::printf("%-20s %4lld ms, %ld of them on a core\n", what, clock.elapsed(),
                (std::clock() - busy) * 1000 / CLOCKS_PER_SEC);
  };
  // The clock starts anew when the dialog is answered.
  const auto pressAndAnswer = [&](const char* button, const char* box, const std::string& text) {
    QTimer::singleShot(100, [&, box] {
      auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
      dialog->findChild<QLineEdit*>(box)->setText(QString::fromStdString(text));
      restart();
      dialog->accept();
    });
    window.findChild<QPushButton*>(button)->click();
  };

  measure("showing the page", kSenders, [&] { window.DisplayPicOptions(pageOf("BlockedSenders")); });
  measure("adding one", kSenders + 1,
          [&] { pressAndAnswer("cmdAddBlocked", "txtAddress", "one@more.example"); });
  measure("deleting all", 0, [&] {
    list()->selectAll();
    window.findChild<QPushButton*>("cmdDeleteBlocked")->click();
  });
  measure("importing as many", kSenders,
          [&] { pressAndAnswer("cmdImportBlocked", "fileNameEdit", home.pathOf("many.txt")); });
  return 0;
}

}  // namespace
}  // namespace Quellex::admin

int main(int count, char** arguments) {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("QT_LOGGING_RULES", "default.warning=false");
  const QApplication application(count, arguments);
  return Quellex::admin::run(count > 1 ? arguments[1] : "sender");
}
