#pragma once

#include <string>
#include <string_view>

namespace Quellex::platform {

enum class SystemLogLevel { error = 1, warning = 2, information = 4 };

// The system's log, in which each program writes under a name. One name a process: the last
// one opened holds. Any thread may write.
void openSystemLog(const std::string& name);
void writeSystemLog(SystemLogLevel level, std::string_view text);

}  // namespace Quellex::platform
