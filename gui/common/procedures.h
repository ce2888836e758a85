#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/site_settings.h"

// Small procedures that all window programs share. Any thread may call them. Their texts, like all
// texts of these programs, are UTF-8; files are converted where they are read and written.
namespace Quellex {

// The arguments of a program, without its name and without double quotes.
class CommandLine {
 public:
  CommandLine(int count, char** arguments);
  // Blanks divide the line, except in an argument that begins with a double quote.
  explicit CommandLine(std::string_view line);

  int GetArgCount() const { return static_cast<int>(arguments_.size()); }
  // Counted from 1; empty when there is none.
  std::string GetArg(int position) const;
  const std::vector<std::string>& arguments() const { return arguments_; }

 private:
  std::vector<std::string> arguments_;
};

// ---- Texts

// Puts the value in the place of the first "%1".
std::string ReplaceParam(std::string_view text, std::string_view value);
inline std::string ReplaceParam(std::string_view text, int64_t value) {
  return ReplaceParam(text, std::to_string(value));
}
// Without a leading "# ".
std::string StripCommentPrefix(std::string_view text);
std::string StripLastChar(std::string_view text);

// The form in which quellex.conf keeps the web proxy's password: it hides it from a glance, no more.
// Keep both forms out of every log.
std::string ScramblePassword(const SiteSettings::Key11& key, std::string_view password);
std::string UnscramblePassword(const SiteSettings::Key11& key, std::string_view scrambled);

// ---- Files and programs

// Of the running program: "6.0.0".
std::string ownRelease();

// A folder doesn't count.
bool FileExists(const std::string& path);

// Whether the install folder's program of this name, such as "qxrelay", runs. Of several processes the
// last one's id is stored; without one the id stays as it is.
bool FindProcess(std::string_view program, int& processId);
// Asks the process to end, and kills it when it still runs after five seconds. False when there is no
// such process or it is another user's.
bool KillProcess(int processId);
// True when the process has ended in time, or was gone already.
bool WaitForExit(int processId, int milliseconds);

// Starts a program, with the parameters divided as CommandLine does it, or has the desktop open a
// document or a web address. A name without "/" is looked for in `folder`, the working folder. Nothing
// waits for the program. False, and errno tells why, when it could not be started or the file is missing.
bool ShellOpen(const std::string& file, std::string_view parameters = {}, const std::string& folder = {});

inline constexpr std::string_view kEngineReload = "QX_ENGINE_RELOAD";  // the settings have changed
inline constexpr std::string_view kListReload = "QX_BALIIST_RELOAD";   // the sender lists have

// Send a message to the daemon or to the mail program, if it runs, and wait until it was handled, for
// five seconds at most.
void NotifyDaemon(std::string_view messageName);
void NotifyOEPlugin(std::string_view messageName);

}  // namespace Quellex
