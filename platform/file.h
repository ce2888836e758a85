#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/descriptor.h"

// Files and folders. Paths are bytes with "/" between folders, of any length. A
// call that fails leaves the reason in errno. All of it may be called from any
// thread and beside other processes.
namespace Quellex::platform {

enum class Access {
  read,       // an existing file
  append,     // created when missing; every write goes to the end at that moment
  overwrite,  // created when missing, emptied when not
  createNew,  // fails with EEXIST when there is a file already
};

inline constexpr unsigned kPublicFile = 0644;   // the user's umask still applies
inline constexpr unsigned kPrivateFile = 0600;  // for what nobody else may read

// Others may read, write, rename and remove the file while it is open. Programs
// that are started meanwhile don't inherit it.
Descriptor openFile(const std::string& path, Access access, unsigned permissions = kPublicFile);

// Creates an empty file beside `path`, named like it with six more characters, and
// stores that name. It lies in the same folder, so it can be renamed over `path`.
Descriptor createSibling(const std::string& path, std::string& siblingPath,
                         unsigned permissions = kPublicFile);

// Removes the siblings that killed writers left. The caller sees to it that nobody is writing one.
void removeSiblings(const std::string& path);

// Keeps other users out of a file, if there is one.
void makePrivate(const std::string& path);

// Writes everything or fails.
bool writeAll(int descriptor, std::string_view bytes);

// One file that replaces another in one step, but no device or pipe. Readers see the old content or the new,
// never a part. Destroying an uncommitted one leaves the old file and nothing else.
class FileReplacement {
 public:
  // The new file gets the permissions of the one it replaces, else those given here.
  explicit FileReplacement(std::string target, unsigned permissions = kPublicFile);
  ~FileReplacement();
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  bool write(std::string_view bytes);
  // For writers that want a descriptor; -1 when the file could not be created. Who hands it
  // to something that closes it gives a dup(2).
  int descriptor() const { return file_.get(); }
  // For a writer on the descriptor that failed: the target must not change any more.
  void fail() { failed_ = true; }
  // Gives the new file these permissions, whatever the old one had. Call it before the first write.
  void setPermissions(unsigned permissions);

  // All of commit() but its last step, for several files of which none may be replaced unless all
  // could be written. Nothing can be written afterwards.
  bool finish();
  // Brings the bytes to the disk and puts the file in place. False when anything failed since
  // construction; the target is then unchanged.
  bool commit();

 private:
  std::string target_;
  std::string sibling_;  // empty once it is gone
  Descriptor file_;
  bool failed_ = false;
};

// Reads a whole file. False when it can't be opened or a read fails; `bytes` then
// holds what could be read.
bool readFile(const std::string& path, std::string& bytes);

// A FileReplacement of which the whole content is at hand.
bool writeFile(const std::string& path, std::string_view bytes, unsigned permissions = kPublicFile);

// Where a link leads, also when no file is there yet: to replace the file and leave the link. Only links that
// this user or root made are followed, for another's could lead to any file. Every other path stays as it is.
std::string behindOwnLinks(const std::string& path);

// Copies through a FileReplacement; a new copy gets the source's permissions.
bool copyFile(const std::string& source, const std::string& target);
// The same, but the copy has these permissions, also when it replaces a file.
bool copyFile(const std::string& source, const std::string& target, unsigned permissions);

// Moves `source` over `target` by one rename(2): at no moment is there no target. Tried again
// while the system says that the file is busy.
bool replaceFile(const std::string& source, const std::string& target);

// Removes a file or an empty folder.
bool removeFile(const std::string& path);

struct FileStatus {
  uint64_t size = 0;
  int64_t changeStamp = 0;  // time of the last write, in 100 ns since 1970
  bool folder = false;
  uint64_t number = 0;  // tells the file from the one whose place it took, even in the same moment
  unsigned permissions = 0;

  bool operator==(const FileStatus&) const = default;
};

std::optional<FileStatus> fileStatus(const std::string& path);

// The change stamp alone, 0 when there is no such file: two that differ mean that
// the file was written in between.
int64_t changeStamp(const std::string& path);

// The names in a folder in byte order, without "." and "..". Nothing when the folder
// can't be read.
std::optional<std::vector<std::string>> listFolder(const std::string& path);

// Creates the folder and those above it that are missing; true when it is there.
bool createFolders(const std::string& path, unsigned permissions = 0755);

// The folder's path without links, when it is this user's and nobody else can write to it or put another in
// its place. Nothing otherwise.
std::optional<std::string> ownFolder(const std::string& path);

// For names that were written without regard to case: gives the path as it stands
// on disk. The name as written wins, then the first in byte order that differs only
// in the case of ASCII letters. Parts that don't exist stay as they were given.
std::string findIgnoringCase(const std::string& path);

// A claim on a file that ends with its holder: the system lets go of it when the
// process dies, however it dies. Claims hold off only those who ask for them.
class FileLock {
 public:
  FileLock() = default;  // holds nothing
  FileLock(FileLock&&) = default;
  FileLock& operator=(FileLock&& other) noexcept;
  ~FileLock() { release(); }

  // Creates the file when it is missing, for its owner alone. tryAcquire() gives a lock that
  // holds nothing when another holder, in this process or elsewhere, has it.
  static FileLock acquire(const std::string& path);
  static FileLock tryAcquire(const std::string& path);
  // A claim that any number may hold side by side, as a sign that one of them lives.
  static FileLock share(const std::string& path);
  // Asks without claiming, so that it never gets in the way of one who tries.
  static bool isHeld(const std::string& path);

  explicit operator bool() const { return static_cast<bool>(file_); }
  int descriptor() const { return file_.get(); }
  void release();
  // Removes the file before letting go, so that its existence can be the sign.
  void removeAndRelease();

 private:
  static FileLock take(const std::string& path, bool wait);

  Descriptor file_;
  std::string path_;
};

}  // namespace Quellex::platform
