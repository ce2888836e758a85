#include "apps/common/logger.h"

#include <unistd.h>

#include "engine/base/text.h"
#include "platform/file.h"

namespace Quellex {

void Logger::open_event_source(const std::string& name) {
  platform::openSystemLog(name);
  eventSource_ = true;
}

void Logger::log(Level level, std::string_view text) {
  if (text.empty()) return;
  if (level != Level::information) report(trimmed(text));
  std::string line(text);
  if (line.back() != '\n') line += '\n';
  const std::lock_guard lock(mutex_);
  platform::writeAll(STDERR_FILENO, line);
  if (eventSource_) platform::writeSystemLog(level, text);
}

}  // namespace Quellex
