#include "platform/system_log.h"

#include <syslog.h>

namespace Quellex::platform {

namespace {

int priorityOf(SystemLogLevel level) {
  switch (level) {
    case SystemLogLevel::error:
      return LOG_ERR;
    case SystemLogLevel::warning:
      return LOG_WARNING;
    case SystemLogLevel::information:
      return LOG_INFO;
  }
  return LOG_INFO;
}

}  // namespace

void openSystemLog(const std::string& name) {
  // The system keeps the pointer, not the text.
  static std::string keptName;
  ::closelog();
  keptName = name;
  ::openlog(keptName.c_str(), LOG_PID, LOG_USER);
}

void writeSystemLog(SystemLogLevel level, std::string_view text) {
  ::syslog(priorityOf(level), "%.*s", static_cast<int>(text.size()), text.data());
}

}  // namespace Quellex::platform
