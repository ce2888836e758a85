#pragma once

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "gui/qxfetch/registry_key.h"
#include "gui/qxfetch/update_list.h"

// What the steps of one run of the updater share.
namespace Quellex {

// The person at the screen.
class UpdateUser {
 public:
  enum class Question { download, install };
  struct Answer {
    bool yes = false;
    bool noReminder = false;  // "Do not remind me of this update again."
  };

  virtual ~UpdateUser() = default;
  virtual Answer ask(Question question) = 0;
  // OK or Cancel.
  virtual bool confirm(const std::string& text) = 0;
  virtual void tell(const std::string& text) = 0;
  // Is called again and again while a file comes or is checked.
  virtual void showProgress(const std::string& label, int percent) = 0;
  virtual void endProgress() = 0;
};

// ---- In the settings store

inline constexpr std::string_view kApplicationKey =
    "HKEY_LOCAL_MACHINE\\Software\\Tolvane Plenar Desktop Client";
// A file's name and its version.
inline constexpr std::string_view kInstalledKey =
    "HKEY_LOCAL_MACHINE\\Software\\Tolvane Plenar Desktop Client\\Installed";
// The name of a file that is checked and waits in `updates`, and "version|destination".
inline constexpr std::string_view kUpdatesKey =
    "HKEY_LOCAL_MACHINE\\Software\\Tolvane Plenar Desktop Client\\Updates";
// 0 while the user wants to hear no more of the present list.
inline constexpr std::string_view kReminder = "UpdateReminder";
// The programs and libraries that belong together, each as "name|version": those that were newer than the
// installed ones in the list from which the last of them came.
inline constexpr std::string_view kRelease = "UpdateRelease";

struct UpdateRun {
  // Asks, and keeps the wish not to be reminded.
  UpdateUser::Answer ask(UpdateUser::Question question) const;
  // In lower-case hexadecimal; empty when the file can't be read. `meanwhile` is called between its blocks.
  static std::string FileMD5(const std::string& path, const std::function<void()>& meanwhile = {});

  std::string waitingFile(const std::string& name) const { return folder + "updates/" + name; }

  std::string folder;  // of the installation, with "/" at the end
  UpdateUser& user;
  LogLine log;
  std::stop_token stop = {};  // ends a transfer; once programs are closed the run goes on to its end
  std::string proxy = {};     // as qxcurl takes them
  std::string credentials = {};
};

// Fetches the list that `QXUpdateURL` names. A list with a new date ends the user's silence.
std::optional<UpdateList> GetUpdateList(const UpdateRun& run);

struct Downloads {
  bool anyCame = false;
  std::vector<std::string> failed = {};  // their names
};

// Asks once, then brings each file that is newer than the installed and the waiting one into `updates`. What
// waits of a version above the list's is forgotten.
Downloads DownloadNewFiles(const UpdateRun& run, const std::vector<UpdateEntry>& entries);

// Installs the files that wait: asks, closes the programs, replaces the files, and starts launcher and
// proxy again. After a download in the same run the user has agreed already. Programs and libraries are
// replaced only when their whole release has come, and all or none. In the end it tells how all that went.
void UpdateFiles(const UpdateRun& run, const Downloads& downloads);

// When a run was killed while the programs were closed: finishes its work, to which the user has agreed.
void recoverFromKilledRun(const UpdateRun& run);

// All of it, with updates.log in the folder as its log.
void runUpdater(const std::string& folder, UpdateUser& user, std::stop_token stop = {});

}  // namespace Quellex
