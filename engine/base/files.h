#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "platform/file.h"

// Files that other threads and processes may have open at the same time. A file
// is never rewritten in place: a sibling is written and renamed over it. To write
// one piece by piece, use platform::FileReplacement.
//
// Failures are results and are not logged here.
namespace Quellex {

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using FileStream = std::unique_ptr<std::FILE, FileCloser>;

// fopen whose file is not handed on to child processes. Null on failure, with errno.
FileStream openFileShared(const std::string& path, const char* mode);

// The whole file; nothing when it can't be opened or a read fails. What could not
// be read whole must not be judged broken: delete a file only after a good read.
std::optional<std::string> readFile(const std::string& path);

// Replaces the file in one step by one that holds the text. False on any failure;
// the old file is then unchanged.
bool writeStringToFile(std::string_view text, const std::string& path);

// Renames `source` over `target`, or to it when there is none. On failure both
// stay as they are.
bool replaceFile(const std::string& source, const std::string& target);

// Replaces `target` in one step by a copy of `source`. On failure the target is
// unchanged.
bool copyFileReplace(const std::string& source, const std::string& target);

bool fileExists(const std::string& path);
// Seconds since 1970; 0 for a missing file.
int64_t fileModTime(const std::string& path);
// Of the first minus that of the second, a missing file counting as time 0.
int64_t fileModTimeDiff(const std::string& first, const std::string& second);

// A marker file that tells other programs that a data file is being read (".lkr0")
// or written (".lkw0"). It holds off only those who ask for the same kind. The
// marker of a crashed process is free for the next who asks.
class [[nodiscard]] LockFile {
 public:
  LockFile() = default;  // not granted
  LockFile(LockFile&& other) noexcept
      : lock_(std::move(other.lock_)), granted_(std::exchange(other.granted_, false)) {}
  LockFile& operator=(LockFile&& other) noexcept;
  ~LockFile() { removeLockFile(); }

  // True when the caller may go on, false when another holds the marker.
  explicit operator bool() const { return granted_; }
  // Gives the marker back; the destructor does the same.
  void removeLockFile();

 private:
  friend LockFile createLockFile(const std::string&, const std::string&, const std::string&, bool);

  platform::FileLock lock_;
  bool granted_ = false;
};

// Takes the marker of the data file `path`. When the path begins with `fromPrefix`
// the marker lies under `toPrefix` instead, else beside the file. Markers are
// advice: where none can be created, for lack of rights or space, the caller may go on.
LockFile createLockFile(const std::string& path, const std::string& fromPrefix, const std::string& toPrefix,
                        bool reader);

}  // namespace Quellex
