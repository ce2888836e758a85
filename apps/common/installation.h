#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// The key of the settings store that carries what the programs tell each other:
// `ApplicationPath`, `ConfDirectory`, `qxserve_port` and the counters.
inline constexpr std::string_view kProductKey = "HKLM\\Software\\Tolvane Plenar Desktop Client";

// The folder of the installation, with "/" at the end. Empty when nothing tells it.
std::string install_folder();
// The same, or else the folder of the running program.
std::string program_folder();

// The names under which the programs find each other: a service, a named signal, and classes of
// platform::MessageBox.
inline constexpr std::string_view kProxyService = "QuellexPlenar";
// Held by the one daemon that runs; setting it asks that daemon to end.
inline constexpr std::string_view kDaemonStopEvent = "Global\\{5BC2FCE5-49D3-4814-BE2A-EE6C952C9595}";
inline constexpr std::string_view kDaemonClass = "QXSERVE";
inline constexpr std::string_view kAdminClass = "QXADMIN";
inline constexpr std::string_view kLauncherClass = "Tolvane Anti-Spam";
inline constexpr std::string_view kUpdaterClass = "QXFETCH_PLENAR";
inline constexpr std::string_view kMailProgramClass = "Outlook Express Browser Class";

}  // namespace Quellex
