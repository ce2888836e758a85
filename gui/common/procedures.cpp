#include "gui/common/procedures.h"

#include <unistd.h>

#include "apps/common/http_proxy.h"
#include "apps/common/installation.h"
#include "apps/common/program_control.h"
#include "engine/base/text.h"
#include "platform/code_page.h"
#include "platform/program_messages.h"
#include "platform/version_note.h"

namespace Quellex {
namespace {

constexpr std::chrono::seconds kPatience(5);

std::string asArgument(std::string_view argument) {
  std::string text(argument);
  std::erase(text, '"');
  return text;
}

// A document that happens to be marked executable, as all are on some file systems, is no program.
bool isProgram(const std::string& path) {
  char start[4] = {};
  const platform::Descriptor file = platform::openFile(path, platform::Access::read);
  if (::access(path.c_str(), X_OK) != 0 || ::read(file.get(), start, sizeof start) != sizeof start)
    return false;
  const std::string_view magic(start, sizeof start);
  return magic == "\177ELF" || magic.starts_with("#!");
}

void notify(std::string_view windowClass, std::string_view messageName) {
  platform::sendMessage(windowClass, {.name = std::string(messageName)}, kPatience);
}

}  // namespace

CommandLine::CommandLine(int count, char** arguments) {
  for (int i = 1; i < count; ++i) arguments_.push_back(asArgument(arguments[i]));
}

CommandLine::CommandLine(std::string_view line) {
  for (size_t start = 0; (start = line.find_first_not_of(' ', start)) != line.npos;) {
    const size_t end = std::min(line.find(line[start] == '"' ? '"' : ' ', start + 1), line.size());
    arguments_.push_back(asArgument(line.substr(start, end - start)));
    start = end + 1;
  }
}

std::string CommandLine::GetArg(int position) const {
  return position >= 1 && position <= GetArgCount() ? arguments_[static_cast<size_t>(position - 1)] : "";
}

std::string ReplaceParam(std::string_view text, std::string_view value) {
  std::string result(text);
  if (const size_t at = result.find("%1"); at != result.npos) result.replace(at, 2, value);
  return result;
}

std::string StripCommentPrefix(std::string_view text) {
  return std::string(text.substr(text.starts_with("# ") ? 2 : 0));
}

std::string StripLastChar(std::string_view text) {
  const auto continuesCharacter = [](char byte) { return (byte & 0xc0) == 0x80; };
  while (!text.empty() && continuesCharacter(text.back())) text.remove_suffix(1);
  return std::string(text.substr(0, text.size() - 1));
}

std::string ScramblePassword(const SiteSettings::Key11& key, std::string_view password) {
  std::string bytes = platform::windows1252FromUtf8(password);
  for (size_t i = 0; i < bytes.size(); ++i)
    bytes[i] = static_cast<char>(bytes[i] ^ key[(i + 1) % key.size()]);
  std::string digits = hexFromBytes(bytes);
  toUpper(digits);
  return digits;
}

std::string UnscramblePassword(const SiteSettings::Key11& key, std::string_view scrambled) {
  // A lone last digit counts only where it makes the number of characters even.
  if (scrambled.size() % 4 == 1) scrambled.remove_suffix(1);
  return platform::utf8FromWindows1252(unscramble_password(scrambled, key));
}

std::string ownRelease() {
  const platform::FileVersion version = platform::ownVersion();
  return formatString("%d.%d.%d", version[0], version[1], version[3]);
}

bool FileExists(const std::string& path) {
  const auto status = platform::fileStatus(path);
  return status && !status->folder;
}

bool FindProcess(std::string_view program, int& processId) {
  const std::vector<int> found = FindProcessByName(program);
  if (!found.empty()) processId = found.back();
  return !found.empty();
}

bool KillProcess(int processId) {
  const platform::Ending ending = platform::endProgram(processId, kPatience);
  return ending == platform::Ending::byItself || ending == platform::Ending::killed;
}

bool WaitForExit(int processId, int milliseconds) {
  return platform::waitForEnd(processId, std::chrono::milliseconds(milliseconds));
}

bool ShellOpen(const std::string& file, std::string_view parameters, const std::string& folder) {
  const UrlParts url = parseUrl(file);
  if (equalNoCase(url.scheme, "http") || equalNoCase(url.scheme, "https")) {
    return platform::startDetached({.words = {"xdg-open", file}}).has_value();
  }

  // With its folder in front, no name can pass for an option or an address.
  const std::string here = folder.empty() ? "./" : folder.ends_with('/') ? folder : folder + "/";
  const std::string path = file.starts_with('/') ? file : here + file;
  if (!platform::fileStatus(path)) return false;
  platform::Command command{.words = {"xdg-open", path}, .folder = folder};
  if (isProgram(path)) {
    command.words = CommandLine(parameters).arguments();
    command.words.insert(command.words.begin(), path);
  }
  return platform::startDetached(command).has_value();
}

void NotifyDaemon(std::string_view messageName) { notify(kDaemonClass, messageName); }
void NotifyOEPlugin(std::string_view messageName) { notify(kMailProgramClass, messageName); }

}  // namespace Quellex
