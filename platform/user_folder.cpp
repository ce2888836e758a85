/*
 * Finds the user's folders from the environment, with the account database as a fallback, and
 * turns texts into file names. runtimeFolder builds on userFolder and is the one function here
 * that changes the disk: it creates its folder, then checks type, owner and rights before giving
 * out the path.
 */
#include "platform/user_folder.h"

#include <errno.h>
#include <pwd.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/file.h"

namespace Quellex::platform {

namespace {

// An unset variable and an empty one give the same result, so callers go on to their next choice
// in both cases.
std::string environmentValue(const char* name) {
  const char* value = ::getenv(name);
  return value != nullptr ? value : "";
}

std::string homeFolder() {
  if (std::string home = environmentValue("HOME"); !home.empty()) return home;
  const passwd* user = ::getpwuid(::geteuid());
  return user != nullptr ? user->pw_dir : "/";
}

}  // namespace

std::string userFolder() {
  if (std::string folder = environmentValue("QUELLEX_HOME"); !folder.empty()) return folder;
  if (const std::string data = environmentValue("XDG_DATA_HOME"); !data.empty()) return data + "/quellex";
  return homeFolder() + "/.local/share/quellex";
}

std::string runtimeFolder() {
  const std::string folder = userFolder() + "/run";
  if (!createFolders(folder, 0700)) return {};
  struct stat status {};
  // lstat doesn't follow a symbolic link, so a link in the folder's place fails the directory test
  // below.
  if (::lstat(folder.c_str(), &status) != 0) return {};
  if (!S_ISDIR(status.st_mode) || status.st_uid != ::geteuid()) {
    errno = EPERM;
    return {};
  }
  if ((status.st_mode & 0077) != 0 && ::chmod(folder.c_str(), 0700) != 0) return {};
  return folder;
}

std::string fileNameFor(std::string_view text) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  constexpr std::string_view kEscaped = "/\\%=";
  std::string name;
  name.reserve(text.size());
  for (const char letter : text) {
    // Unsigned, because a negative char from a byte above 0x7f would count as less than 0x20 and
    // be a bad index after the shift.
    const auto byte = static_cast<unsigned char>(letter);
    if (byte < 0x20 || byte == 0x7f || kEscaped.find(letter) != std::string_view::npos ||
        (letter == '.' && name.empty())) {
      // "%" is escaped too, so an escape can't be confused with plain text: "/Ab" becomes "%2fab",
      // and "%2fab" becomes "%252fab".
      name += '%';
      name += kDigits[byte >> 4];
      name += kDigits[byte & 15];
    } else {
      name += letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
    }
  }
  return name;
}

}  // namespace Quellex::platform
