#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "apps/common/desktop_config.h"
#include "apps/common/log_file.h"
#include "apps/common/sender_lists.h"
#include "engine/base/published.h"
#include "engine/base/settings_text.h"
#include "engine/base/site_settings.h"

namespace Quellex {

// The daemon's one engine, for the folder "conf" in the install folder, and the settings that
// both go by.
class EngineHost {
 public:
  using TellUser = void (*)(const std::string& text);

  // `installFolder` ends with "/". What the engine could not save is told to the log and the user.
  EngineHost(const std::string& installFolder, LogFile& log, TellUser tellUser);
  // Ends the engine. No other call may be under way.
  ~EngineHost();
  EngineHost(const EngineHost&) = delete;
  EngineHost& operator=(const EngineHost&) = delete;

  // Creates and initialises the engine. The daemon goes on whatever comes of it: requests are
  // answered with what the engine can do. `problem` gets what the user should know, if anything.
  void InitializeQXEngine(std::string& problem);

  // Passes changed settings on to the engine. When this returns, those in the file at the time of
  // the call are in force. Any thread may call it; a file that didn't change costs almost nothing.
  void reloadIfChanged();

  // Null when the engine could not be created; its functions answer that themselves.
  void* engine() const { return engine_; }
  std::shared_ptr<const DesktopConfig> config() const { return config_.get(); }

 private:
  static void hearAlarm(void* host, const char* text);
  std::shared_ptr<DesktopConfig> readConfig() const;
  void passSettings();
  void QXEngineReload();

  LogFile& log_;
  const TellUser tellUser_;
  const std::string configDir_;
  const std::string configFile_;
  SiteSettings site_;
  void* engine_ = nullptr;
  SettingsMap options_;  // all that it was ever given
  Published<DesktopConfig> config_;
  std::mutex reload_;  // one reload at a time
  Published<FileStamp> stamp_;
};

}  // namespace Quellex
