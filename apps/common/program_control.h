#pragma once

#include <string_view>
#include <vector>

#include "platform/process.h"
#include "platform/service.h"

// Finding, stopping and starting the programs of the installation.
namespace Quellex {

// ---- The service. These print what happens on standard output.

void FormatErrorText(int error);
void ServiceStateText(platform::ServiceState state);
// True when it runs.
bool QueryServiceState(std::string_view name);
// Lets one that is stopping end first, and waits until it runs or has failed.
void StartServiceByName(std::string_view name);
// Doesn't wait for its end.
void StopServiceByName(std::string_view name);

// ---- Processes

// A warning on standard output: what failed, and what errno says.
void PrintError(const char* label);

// Those that run the install folder's own file of this name, such as "qxrelay". A stranger of the same
// name is none of them.
std::vector<int> FindProcessByName(std::string_view program);
inline bool IsProcessRunning(std::string_view program) { return !FindProcessByName(program).empty(); }

// Asks a process to end, and kills it when it hasn't after ten seconds.
inline platform::Ending CloseProcess(int processId) {
  return platform::endProgram(processId, std::chrono::seconds(10));
}
// All of FindProcessByName().
void CloseProcesses(std::string_view program);

// Tells the program of this class to close, if it runs. It may take a moment to end.
void CloseWindowByClass(std::string_view windowClass);

// Each proxy holds this while it listens, as the service or as a plain process. The launcher asks every
// two seconds, and a search through all processes would cost a tenth of a percent of a core.
platform::FileLock markProxyRunning();
bool IsProxyRunning();

}  // namespace Quellex
