#include "apps/common/logger.h"

#include <unistd.h>

#include "apps/common/remote_box.h"
#include "engine/base/text.h"
#include "platform/file.h"

namespace Quellex {

void Logger::open_event_source(const std::string& name) {
  platform::openSystemLog(name);
  eventSource_ = true;
}

void Logger::log(Level level, std::string_view text, bool showBox) {
  if (text.empty()) return;
  if (level != Level::information) report(trimmed(text));
  if (showBox) RemoteBox{.title = "Tolvane Anti-Spam Plenar", .text = std::string(trimmed(text))}.show();
  std::string line(text);
  if (line.back() != '\n') line += '\n';
  const std::lock_guard lock(mutex_);
  platform::writeAll(STDERR_FILENO, line);
  if (eventSource_) platform::writeSystemLog(level, text);
}

}  // namespace Quellex
