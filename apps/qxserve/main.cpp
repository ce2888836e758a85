/*
 * Runs the scoring daemon as a single instance, from taking its named stop event to storing the
 * last totals. run() opens the message box, starts the engine and the server, and then handles
 * messages of other programs until something calls quit() on the box. That can be a "close"
 * message or one of two Watcher threads, which wait for a signal and for the stop event. Server
 * threads answer requests meanwhile, each after a check for changed settings. The end follows a
 * fixed order, so that clients, workers and counters are dealt with in turn.
 */
#include <atomic>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <system_error>
#include <thread>

#include "apps/common/installation.h"
#include "apps/common/logger.h"
#include "apps/common/remote_box.h"
#include "apps/common/stop_signals.h"
#include "apps/qxserve/daemon_protocol.h"
#include "apps/qxserve/engine_host.h"
#include "apps/qxserve/product_values.h"
#include "apps/qxserve/scoring_server.h"
#include "engine/api/qxcore.h"
#include "engine/base/text.h"
#include "platform/named_signal.h"
#include "platform/process.h"
#include "platform/program_messages.h"

namespace Quellex {
namespace {

constexpr platform::Timeout kEndingPatience = std::chrono::seconds(30);

// A thread that waits for what ends the daemon. Destroying it ends the waiting.
class Watcher {
 public:
  Watcher(std::function<void()> wait, std::function<void()> endWait, std::function<void()> endDaemon)
      : endWait_(std::move(endWait)), thread_([this, wait, endDaemon] {
          // `wait` also returns when the destructor ends it, and `stopped_` tells the two cases
          // apart.
          wait();
          if (!stopped_) endDaemon();
        }) {}
  ~Watcher() {
    // Set before the thread is woken: otherwise it could take the wake-up for a real event and
    // call `endDaemon`.
    stopped_ = true;
    endWait_();
    thread_.join();
  }

 private:
  std::atomic<bool> stopped_ = false;
  const std::function<void()> endWait_;
  // Declared last, so that `stopped_` and `endWait_` are ready before the thread starts to use
  // them.
  std::thread thread_;
};

class Daemon {
 public:
  explicit Daemon(const std::string& installFolder)
      : log_(installFolder + "qxserve.txt", installFolder + "qxserve0.txt", 500'000),
        installFolder_(installFolder) {}

  int run() {
    // One that was told to end finishes its work first. This start is meant to take its place.
    if (platform::NamedSignal::isSet(kDaemonStopEvent)) {
      // After 30 seconds the start goes on regardless; if the old daemon still holds the event, it
      // is refused below as `held`.
      platform::NamedSignal::waitUntilGone(kDaemonStopEvent, kEndingPatience);
    }
    const StopSignals signals;  // from a service manager, or Ctrl-C
    // Declared before the host and so destroyed after it: the next daemon, which waits for this
    // event to go, starts only when this engine has ended.
    std::unique_ptr<platform::NamedSignal> stopEvent;
    switch (platform::NamedSignal::create(kDaemonStopEvent, stopEvent)) {
      case platform::NamedSignal::Creation::created:
        break;
      case platform::NamedSignal::Creation::held:
        return refuse("An instance of qxserve.exe application is running. Won't start additional instance.");
      case platform::NamedSignal::Creation::failed:
        return refuse(formatString("Can't create Windows event object to avoiding multiple instances of the "
                                   "application. GetLastError():%d.",
                                   errno),
                      errno);
    }
    const auto box = platform::MessageBox::open(kDaemonClass);
    if (box == nullptr) {
      return refuse(formatString("Can't receive messages of other programs: error %d", errno), errno);
    }

    EngineHost host(installFolder_, log_, tellUser);
    std::string problem;
    host.InitializeQXEngine(problem);
    // A problem is shown but doesn't end the start.
    if (!problem.empty()) tellOfFailure(problem);

    ProductValues values(log_);
    DaemonProtocol protocol(host, values, log_);
    // Runs on the server's threads and refers to `host` and `protocol`, which is why both are
    // declared before the server and it is stopped before run() returns.
    const auto answer = [&](std::string_view request, const platform::Socket& client) {
      host.reloadIfChanged();
      return protocol.ProcessMessage(request, client);
    };
    ScoringServer server(answer, DaemonProtocol::isQuick, log_);
    const bool serving = serve(server, values, static_cast<uint16_t>(host.config()->qxserve_port));
    if (serving) handleMessagesUntilStopped(*box, *stopEvent, signals);

    log_.write("QXEngineCleanup");
    // First the port is withdrawn, so that no new client finds the daemon. Then transfers are
    // broken off, since stop() would otherwise have to wait for them. The totals come last, to
    // include requests that ended during the stop. All this is also done when serving never began.
    values.WriteDaemonPort(0);
    QX_stopTransfers(host.engine());  // a worker may be waiting for the rule server
    server.stop();
    values.UpdateNetcheckTotals();
    return serving ? 0 : 3;
  }

 private:
  // Static, because EngineHost takes a plain function pointer.
  static void tellUser(const std::string& text) {
    std::fprintf(stderr, "Tolvane Anti-Spam: %s\n", text.c_str());
  }

  // Who started the daemon is most often another program, which has no terminal either.
  void tellOfFailure(const std::string& text) {
    tellUser(text);
    Logger(installFolder_).report("qxserve: " + text);
    RemoteBox{.title = "Tolvane Anti-Spam", .text = text}.show();
  }

  // Without a system error nothing has failed: a daemon runs already.
  int refuse(const std::string& reason, int systemError = 0) {
    log_.write(reason);
    // The error number was passed by value, so writing to the log can't change it before it is put
    // into words.
    systemError == 0 ? tellUser(reason) : tellOfFailure(reason + " " + std::strerror(systemError));
    return 0;
  }

  // The port is published only once the server runs, so clients never find a number that nobody
  // answers. It may differ from `firstPort`, hence the one that listen() returned is written.
  bool serve(ScoringServer& server, ProductValues& values, uint16_t firstPort) {
    const uint16_t port = server.listen(firstPort);
    if (port == 0) {
      log_.write("Error: No port is free from " + intToString(firstPort) + " up.");
      tellOfFailure("No port is free from " + intToString(firstPort) + " up.");
      return false;
    }
    try {
      server.start();
    } catch (const std::system_error&) {
      log_.write("Error: Unable to create listening thread.");
      tellOfFailure("Unable to create listening thread.");
      return false;
    }
    values.WriteDaemonPort(port);
    log_.write("Listening::127.0.0.1:" + intToString(port));
    return true;
  }

  void handleMessagesUntilStopped(platform::MessageBox& box, platform::NamedSignal& stopEvent,
                                  const StopSignals& signals) {
    const Watcher signalWatcher([&] { signals.wait(); }, [&] { signals.stop(); }, [&] { box.quit(); });
    const auto closeWindow = [&] {
      log_.write("Windows event object is in signalled state. Send WM_CLOSE message to main window.\n");
      box.quit();
    };
    // Destroying this watcher raises the stop event even if a signal or a "close" message ended
    // the daemon. A new start during the cleanup therefore sees the event set and waits for it to
    // go, instead of being refused.
    const Watcher stopEventWatcher([&] { stopEvent.wait(); }, [&] { stopEvent.raise(); }, closeWindow);

    // Blocks until quit() is called, here or by a watcher's thread.
    box.run([&](const platform::ProgramMessage& message) {
      if (message.name == "close") box.quit();
      // Settings are read again when their file has changed, not on request.
      if (message.name == "QX_ENGINE_RELOAD") log_.write("WM_QX_RELOAD");
      return 0;
    });
  }

  LogFile log_;
  const std::string installFolder_;
};

}  // namespace
}  // namespace Quellex

// The exit code is 3 if no port or listening thread could be had, and 0 otherwise, also for a
// refused start.
int main() {
  using namespace Quellex;
  platform::returnFreedMemory();
  return Daemon(install_folder()).run();
}
