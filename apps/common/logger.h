#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <string_view>

#include "apps/common/log_file.h"
#include "platform/system_log.h"

namespace Quellex {

// What the mail proxy tells its user: messages on standard error and in the system's log, and
// the report file with a line for each message scored and each failure. Any thread may use it.
class Logger {
 public:
  using Level = platform::SystemLogLevel;

  // `reportFolder` ends with "/", or is empty for the current folder; proxyreport.txt and its
  // older generation proxyreport1.txt lie there.
  explicit Logger(const std::string& reportFolder)
      : reportFile_(reportFolder + "proxyreport.txt", reportFolder + "proxyreport1.txt", 100'000) {}

  // From now on log() also writes to the system's log, under this name.
  void open_event_source(const std::string& name);

  // An empty text writes nothing. A line end is added where there is none. Errors and warnings are also
  // reported: most users look nowhere else. With `showBox` the text also comes onto the screen, where the
  // tray program runs.
  void log(Level level, std::string_view text, bool showBox = false);

  // Adds a dated line to the report file. False when it can't be written.
  bool report(std::string_view text) { return reportFile_.write(text); }

 private:
  std::mutex mutex_;
  std::atomic<bool> eventSource_ = false;
  LogFile reportFile_;
};

}  // namespace Quellex
