#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// The key of the settings store that carries what the programs tell each other:
// `ApplicationPath`, `ConfDirectory`, `qxserve_port` and the counters.
inline constexpr std::string_view kProductKey = "HKLM\\Software\\Tolvane Plenar Desktop Client";

// The folder of the installation, with "/" at the end. Empty when nothing tells it.
std::string install_folder();

}  // namespace Quellex
