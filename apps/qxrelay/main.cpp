/*
 * Starts the proxy, installs or removes its service, or prints the usage text, as the first
 * argument and the options say. Serving checks the configuration, listens, and then runs two
 * threads, one in the dispatcher and one that waits for a service's stop request. The main thread
 * meanwhile stays in signals.wait(); when that returns, it wakes the others, gives sessions three
 * seconds and joins both threads. A setup that fails in serve() goes through refuse(), which logs
 * the reason and returns kFailure.
 */
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "apps/common/installation.h"
#include "apps/common/logger.h"
#include "apps/common/option_store.h"
#include "apps/common/program_control.h"
#include "apps/common/stop_signals.h"
#include "apps/common/tcp_socket.h"
#include "apps/qxrelay/daemon_start.h"
#include "apps/qxrelay/dispatcher.h"
#include "apps/qxrelay/proxy_config.h"
#include "apps/qxrelay/relay_settings.h"
#include "apps/qxrelay/scoring_client.h"
#include "platform/process.h"
#include "platform/service.h"
#include "platform/settings_store.h"

// The mail proxy. It runs as the service below or for whoever calls it, and serves one protocol on
// one port.
namespace Quellex {

namespace {

constexpr int kFailure = -1;

void logFailure(Logger& logger, const std::string& text) {
  logger.log(Logger::Level::error, text + std::to_string(errno));
  std::printf("%s%d\n", text.c_str(), errno);
}

void install_service(Logger& logger) {
  if (!platform::installService(kProxyService, {platform::ownProgramPath()})) {
    logFailure(logger, "Could not Install Service, failed with error: ");
  }
}

void uninstall_service(Logger& logger) {
  // ENOENT passes without a word: a service that isn't there needs no removal.
  if (!platform::removeService(kProxyService) && errno != ENOENT) {
    logFailure(logger, "Could not uninstall service. Failed with error: ");
  }
}

// Whoever started the proxy has to learn why there is none.
int refuse(Logger& logger, const std::string& reason) {
  logger.log(Logger::Level::error, reason, true);
  return kFailure;
}

// Checked on the wide type before the cast to uint16_t, which would turn 65'561 into port 25.
bool isPort(int32_t number) { return number > 0 && number <= 0xffff; }

int serve(RelaySettings& settings, const DaemonStart& daemon, Logger& logger) {
  const ProxyConfig config = settings.current()->config;
  if (!isPort(config.listen_port)) return refuse(logger, "Could not find valid listening port. Exiting.");
  if (!isPort(config.outgoing_port)) return refuse(logger, "Could not find valid outgoing port. Exiting.");
  if (config.inetd_mode) {
    logger.log(Logger::Level::warning, "With inetd_mode = yes the proxy serves nobody. Exiting.");
    return 0;
  }

  TcpSocket listener(logger);
  if (listener.bind(config.bind_address, static_cast<uint16_t>(config.listen_port)) < 0 ||
      listener.listen() < 0) {
    return refuse(logger,
                  winsock_error_string("Could not listen on port " + std::to_string(config.listen_port)));
  }

  const platform::FileLock running = markProxyRunning();
  const StopSignals signals;
  std::unique_ptr<platform::ServiceSession> service;
  if (platform::ServiceSession::startedAsService(kProxyService)) {
    service = platform::ServiceSession::open(kProxyService);
    if (!service) return refuse(logger, "The service runs already.");
  }

  ScoringClient scoring(daemon, logger);
  platform::WakeUp stop;
  std::stop_source stopRequests;
  const RelayContext relay{.logger = logger,
                           .settings = settings,
                           .scoring = scoring,
                           .stop = stop,
                           .stopRequests = stopRequests.get_token()};
  // A connection_limit of 0 or less becomes 40.
  Dispatcher dispatcher(relay, settings, listener,
                        config.connection_limit > 0 ? config.connection_limit : 40);
  std::thread accepting([&] { dispatcher.run(); });
  // Turns the service's stop request into signals.stop(), so that both ways to end meet at
  // signals.wait(). Without a service the thread ends at once and can still be joined.
  std::thread serviceRequests([&] {
    if (!service) return;
    service->waitForStop();
    signals.stop();
  });

  logger.log(Logger::Level::information, "Exiting on signal " + std::to_string(signals.wait()));
  stop.wake();
  stopRequests.request_stop();
  // Comes before the join, because after a plain signal the thread can still be in waitForStop().
  if (service) service->quit();
  serviceRequests.join();
  // Sessions may still use the objects above. _Exit ends the process without running destructors,
  // so nothing is destroyed under them, and the accepting thread needs no join.
  if (!dispatcher.waitForSessions(std::chrono::seconds(3))) std::_Exit(0);
  accepting.join();
  return 0;
}

int relay_main(const std::vector<std::string>& arguments) {
  platform::returnFreedMemory();
  // The program that reads our output may end before us.
  std::signal(SIGPIPE, SIG_IGN);
  // Line buffering, because a pipe would otherwise be filled block by block and its reader would
  // see lines late.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  Logger logger(program_folder());
  logger.open_event_source("quellex");
  const std::string first = arguments.size() > 1 ? arguments[1] : "";
  // -i and -d count only as the first argument; they are handled before the options are parsed.
  if (first == "-i") {
    install_service(logger);
    return 0;
  }
  if (first == "-d") {
    uninstall_service(logger);
    return 0;
  }
  OptionStore options;
  options.parse(arguments);
  if (options.has("-h") || options.has("--help")) {
    std::fputs(usageText().c_str(), stdout);
    return 0;
  }

  RelaySettings settings(std::move(options), logger);
  const DaemonStart daemon(program_folder(), logger);
  return serve(settings, daemon, logger);
}

}  // namespace

}  // namespace Quellex

int main(int count, char** arguments) { return Quellex::relay_main({arguments, arguments + count}); }
