#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "apps/common/desktop_config.h"
#include "apps/common/log_file.h"
#include "apps/common/sender_lists.h"

namespace Quellex {

// What the tray program does, apart from its icon and windows.
class Launcher {
 public:
  // `folder` is the installation's, with "/" at the end.
  explicit Launcher(std::string folder);

  void log(std::string_view text) { log_.write(text); }

  // Reads and logs the settings, once for the whole run, and starts the daemon.
  void start();
  // Starts a program of the installation and forgets it.
  void open(const std::string& program) const;

  // For every minute: starts the scan of the mail folders when it is due.
  void tick(std::time_t now);

  // Puts a sender on one list and takes it off the other. Gives what to tell the user of a failure, or
  // nothing. It may wait for the lists' lock and the mail program; any thread may call it.
  std::string AddSender(std::string_view text, SenderLists::Mode mode);

 private:
  bool IsScanDue(std::time_t now) const;
  void StartScan(std::time_t now);

  const std::string folder_;
  LogFile log_;
  DesktopConfig config_;
  std::optional<std::time_t> lastScan_;  // for when the settings store can't keep it
};

}  // namespace Quellex
