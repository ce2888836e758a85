#include "engine/base/files.h"

#include <cerrno>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr int64_t kTicksPerSecond = 10'000'000;

}  // namespace

FileStream openFileShared(const std::string& path, const char* mode) {
  // "e" closes the file in programs that are started while it is open.
  return FileStream(std::fopen(path.c_str(), (std::string(mode) + 'e').c_str()));
}

std::optional<std::string> readFile(const std::string& path) {
  std::string bytes;
  if (!platform::readFile(path, bytes)) return std::nullopt;
  return bytes;
}

bool writeStringToFile(std::string_view text, const std::string& path) {
  return platform::writeFile(path, text);
}

bool replaceFile(const std::string& source, const std::string& target) {
  return platform::replaceFile(source, target);
}

bool copyFileReplace(const std::string& source, const std::string& target) {
  return platform::copyFile(source, target);
}

bool fileExists(const std::string& path) { return platform::fileStatus(path).has_value(); }

int64_t fileModTime(const std::string& path) { return platform::changeStamp(path) / kTicksPerSecond; }

int64_t fileModTimeDiff(const std::string& first, const std::string& second) {
  return fileModTime(first) - fileModTime(second);
}

LockFile& LockFile::operator=(LockFile&& other) noexcept {
  if (this != &other) {
    removeLockFile();
    lock_ = std::move(other.lock_);
    granted_ = std::exchange(other.granted_, false);
  }
  return *this;
}

void LockFile::removeLockFile() {
  if (lock_) lock_.removeAndRelease();
  granted_ = false;
}

LockFile createLockFile(const std::string& path, const std::string& fromPrefix, const std::string& toPrefix,
                        bool reader) {
  std::string marker = path.starts_with(fromPrefix) ? toPrefix + path.substr(fromPrefix.size()) : path;
  marker += reader ? ".lkr0" : ".lkw0";

  LockFile lockFile;
  lockFile.lock_ = platform::FileLock::tryAcquire(marker);
  // EAGAIN: another holds it. After any other error there is no marker to be had, but
  // that of another user may still stand there to be respected.
  lockFile.granted_ = lockFile.lock_ || (errno != EAGAIN && !platform::FileLock::isHeld(marker));
  return lockFile;
}

}  // namespace Quellex
