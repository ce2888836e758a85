#pragma once

#include <QApplication>
#include <functional>
#include <memory>
#include <stop_token>
#include <thread>

#include "apps/common/stop_signals.h"
#include "platform/program_messages.h"

namespace Quellex {

// The start of every window program. Create it in main(), before any thread:
//
//   auto box = platform::MessageBox::open("QXADMIN");
//   if (!box) return 0;  // it runs already
//   Application application(count, arguments, "Tolvane Admin Console", "admin");
//   if (!application.requireDisplay()) return 1;
//   application.receive(std::move(box));
//   ...
//   return application.exec();
//
// It goes on when its last window closes. SIGTERM, SIGINT, the end of its terminal and the message
// "close" end exec() with 0, and every dialog that is open.
class Application : private StopSignals, public QApplication {
 public:
  using MessageHandler = std::function<void(const platform::ProgramMessage&)>;

  // `title` is that of message boxes without their own; `iconName` is one of icons.h.
  Application(int& count, char** arguments, const QString& title, const QString& iconName);
  ~Application() override;

  // False when no display could be reached. Widgets work all the same, but nobody sees them.
  bool hasDisplay() const { return hasDisplay_; }
  // The same, and says it on standard error.
  bool requireDisplay() const;

  // Takes the messages of other programs from now on. The handler runs on the windows' thread, for all
  // but "close"; the sender doesn't wait for it.
  void receive(std::unique_ptr<platform::MessageBox> box, MessageHandler handler = {});

  // Returns at once when the program was asked to end before.
  static int exec();
  static QString title();

  // Whether the program was asked to end: for one that does its work outside of exec().
  static bool ending() { return endToken().stop_requested(); }
  static std::stop_token endToken();
  // Ends it as SIGTERM does.
  static void end();

 private:
  Application(int& count, char** arguments, bool platformGiven);

  // A base, so that the signals are held back before Qt starts its threads.
  const StopSignals& stopSignals() const { return *this; }

  QString title_;
  bool hasDisplay_;
  std::thread signalWatcher_;
  std::unique_ptr<platform::MessageBox> box_;
  std::thread receiver_;
};

// Shows a window in front of the others, also one that was hidden or minimised.
void bringToFront(QWidget& window);

}  // namespace Quellex
