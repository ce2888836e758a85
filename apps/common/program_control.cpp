#include "apps/common/program_control.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <thread>

#include "apps/common/installation.h"
#include "platform/user_folder.h"

namespace Quellex {
namespace {

using platform::ServiceState;

std::string proxyMark() {
  const std::string folder = platform::runtimeFolder();
  return folder.empty() ? folder : folder + "/proxy.listening";
}

}  // namespace

void FormatErrorText(int error) { std::printf("Error : %s\n", std::strerror(error)); }

void ServiceStateText(ServiceState state) {
  std::fputs(state == ServiceState::running    ? "The service is running. "
             : state == ServiceState::stopping ? "The service is stopping. "
             : state == ServiceState::stopped  ? "The service is not running."
                                               : "ERROR: COULDN'T OPEN SERVICE\n",
             stdout);
}

bool QueryServiceState(std::string_view name) {
  const ServiceState state = platform::serviceState(name);
  ServiceStateText(state);
  return state == ServiceState::running;
}

void StartServiceByName(std::string_view name) {
  if (platform::serviceState(name) == ServiceState::notInstalled) {
    std::puts("ERROR: COULDN'T ACCESS SERVICE");
    return;
  }
  const platform::Deadline deadline(std::chrono::seconds(5));
  while (platform::serviceState(name) == ServiceState::stopping && !deadline.passed()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  if (!platform::startService(name)) FormatErrorText(errno);
  QueryServiceState(name);
}

void StopServiceByName(std::string_view name) {
  if (platform::serviceState(name) != ServiceState::notInstalled && !platform::stopService(name)) {
    std::puts("ERROR: COULDN'T STOP SERVICE");
  }
  QueryServiceState(name);
}

void PrintError(const char* label) {
  const int error = errno;
  std::printf("\n  WARNING: %s failed with error %d (%s)", label, error, std::strerror(error));
}

std::vector<int> FindProcessByName(std::string_view program) {
  // Where even this process is hidden, as without /proc, every search comes back empty.
  if (platform::programOf(::getpid()).empty()) PrintError("CreateToolhelp32Snapshot (of processes)");
  return platform::findPrograms(program_folder().append(program));
}

void CloseProcesses(std::string_view program) {
  for (const int process : FindProcessByName(program)) CloseProcess(process);
}

void CloseWindowByClass(std::string_view windowClass) {
  platform::sendMessage(windowClass, {.name = "close"}, std::chrono::seconds(10));
}

platform::FileLock markProxyRunning() { return platform::FileLock::share(proxyMark()); }

bool IsProxyRunning() { return platform::FileLock::isHeld(proxyMark()); }

}  // namespace Quellex
