/*
 * Runs a real qxserve as a child process and exchanges requests with it over loopback. The
 * constructor prepares the environment and the settings store, starts the program, then polls the
 * store until the daemon's port appears there; the destructor ends the process and waits for it.
 * exchange() is independent of the class and needs only the port.
 */
#pragma once

#include <cstdlib>
#include <fstream>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>

#include "apps/common/engine_protocol.h"
#include "apps/common/installation.h"
#include "platform/process.h"
#include "platform/settings_store.h"
#include "platform/socket.h"

namespace Quellex {

// One connection with its request; gives the reply.
inline std::string exchange(uint16_t port, const std::string& request) {
  platform::Socket socket = platform::Socket::tcp();
  std::string reply;
  if (socket.connect({.address = platform::kLoopbackAddress, .port = port}) && socket.send(request) > 0 &&
      receiveReply(socket, reply) == ReplyEnd::complete) {
    return reply;
  }
  throw std::runtime_error("A request failed: error " + std::to_string(platform::lastSocketError()));
}

// The qxserve of a folder of programs, from the moment when it listens. `folder` holds its `conf`.
class RunningDaemon {
 public:
  RunningDaemon(const std::string& programs, const std::string& folder) {
    ::setenv("QUELLEX_HOME", (folder + "/home").c_str(), 1);
    platform::SettingsKey product(kProductKey);
    product.writeText("ApplicationPath", folder + '/');

    started_ = platform::monotonicMicroseconds();
    process_ = platform::ChildProcess::start({.words = {programs + "/qxserve"}});
    while (port_ == 0) {
      // The zero timeout only asks whether the process has ended. Without this check, a daemon
      // that dies early would leave the loop waiting forever.
      if (!process_ || process_->wait(platform::Timeout::zero())) {
        throw std::runtime_error(programs + "/qxserve does not run");
      }
      // Short, because the time to readiness can be measured no finer than this pause.
      std::this_thread::sleep_for(std::chrono::microseconds(200));
      port_ = static_cast<uint16_t>(product.readNumber("qxserve_port").value_or(0));
    }
  }
  ~RunningDaemon() {
    platform::endProgram(process_->id(), std::chrono::seconds(60));
    process_->wait();
  }
  RunningDaemon(const RunningDaemon&) = delete;
  RunningDaemon& operator=(const RunningDaemon&) = delete;

  uint16_t port() const { return port_; }
  double secondsSinceStart() const {
    return static_cast<double>(platform::monotonicMicroseconds() - started_) / 1e6;
  }

  // `field` is "VmRSS" for what is resident, "VmHWM" for its peak.
  double megabytes(std::string_view field) const {
    std::ifstream status("/proc/" + std::to_string(process_->id()) + "/status");
    for (std::string line; std::getline(status, line);) {
      // Skips the name and its colon, and atof skips the blanks: "VmRSS:   20480 kB" gives 20. A
      // field that is not found gives 0.
      if (line.starts_with(field)) return std::atof(line.c_str() + field.size() + 1) / 1024;
    }
    return 0;
  }

 private:
  std::optional<platform::ChildProcess> process_;
  int64_t started_ = 0;
  uint16_t port_ = 0;
};

}  // namespace Quellex
