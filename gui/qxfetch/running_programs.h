#pragma once

#include <optional>
#include <string>
#include <vector>

// The programs that must not run while their files are replaced.
namespace Quellex {

// The proxies that run: the service, and any number of plain processes, each on a port of its own.
struct Proxies {
  struct Process {
    std::string folder;
    std::vector<std::string> arguments;
  };
  bool service = false;
  std::vector<Process> processes = {};
};

Proxies runningProxies();

// The proxies that a run has closed stand in the settings store until they run again: a run that is killed
// must not leave the mail cut off for good.
void rememberClosed(const Proxies& proxies);
std::optional<Proxies> rememberedClosed();
void forgetClosed();

// What to ask the user before the programs are closed; nothing when there is none to speak of.
std::optional<std::string> closingQuestion();

// The mail program, admin, launcher, daemon and, last, the proxy. Returns when they have ended.
void closePrograms();

// The proxies, as they ran, and the launcher. Either starts the daemon. False when there was a proxy to start
// and none has come to listen.
bool startPrograms(const std::string& installFolder, const Proxies& proxies);

}  // namespace Quellex
