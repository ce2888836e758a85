#pragma once

#include <cstdint>
#include <optional>
#include <string>

// The programs that must not run while their files are replaced.
namespace Quellex {

// How the proxy ran. The numbers are stored.
enum class ProxyForm : uint32_t { none = 0, service = 1, process = 2 };

ProxyForm proxyForm();

// What to ask the user before the programs are closed; nothing when there is none to speak of.
std::optional<std::string> closingQuestion();

// The mail program, admin, launcher, daemon and, last, the proxy. Returns when they have ended.
void closePrograms();

// The proxy, as it ran, and the launcher. Either starts the daemon.
void startPrograms(const std::string& installFolder, ProxyForm proxy);

}  // namespace Quellex
