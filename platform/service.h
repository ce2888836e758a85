#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file.h"
#include "platform/process.h"
#include "platform/program_messages.h"

// Programs that run in the background under a name. A record keeps the command line of each;
// whoever shares the user folder can start, stop and ask. Failures leave the reason in errno.
namespace Quellex::platform {

enum class ServiceState { notInstalled, stopped, stopping, running };

// The program and its arguments, none with a line end in it. Installing again replaces them.
bool installService(std::string_view name, const std::vector<std::string>& commandLine);
// A running service goes on until it is stopped. False when it was not installed.
bool removeService(std::string_view name);

ServiceState serviceState(std::string_view name);

// Starts the program and waits until it has reported as running. False when it is not installed,
// runs already (EALREADY), can't be run, ends before it
// reports (ECHILD), or takes longer than the patience. `reason` then tells people why, with what the
// program itself had to say.
bool startService(std::string_view name, Timeout patience = std::chrono::seconds(30),
                  std::string* reason = nullptr);

// Asks the service to stop; true when the request reached it. It may take a while to end:
// serviceState() tells.
bool stopService(std::string_view name);

// The service's own side. Its main thread opens this, starts the work on other threads and
// calls waitForStop(); it reports as stopped when the object is destroyed or the process ends.
class ServiceSession {
 public:
  // True when startService() started this process; otherwise it runs for whoever called it
  // from a terminal or another program.
  static bool startedAsService(std::string_view name);

  // Reports the service as running; nobody reads its error output from now on. Null when another process
  // is this service already.
  static std::unique_ptr<ServiceSession> open(std::string_view name);

  // Returns when the service is asked to stop or after quit().
  void waitForStop();
  // For any thread and for signal handlers.
  void quit() { requests_->quit(); }

 private:
  ServiceSession(std::unique_ptr<MessageBox> requests, FileLock running)
      : requests_(std::move(requests)), running_(std::move(running)) {}

  std::unique_ptr<MessageBox> requests_;
  FileLock running_;
};

}  // namespace Quellex::platform
