#include "platform/file.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <strings.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <memory>

namespace Quellex::platform {

namespace {

// What the name of a sibling has more, such as "k3x0q7": letters and digits by turns, for nobody calls a file
// of his own "databackup" or "data241225" like that.
constexpr size_t kSiblingEnding = 6;
constexpr std::string_view kSiblingCharacters[] = {"abcdefghijklmnopqrstuvwxyz", "0123456789"};

bool isSiblingEnding(std::string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    if (kSiblingCharacters[i % 2].find(text[i]) == std::string_view::npos) return false;
  }
  return text.size() == kSiblingEnding;
}

int openFlags(Access access) {
  switch (access) {
    case Access::read:
      return O_RDONLY;
    case Access::append:
      return O_WRONLY | O_CREAT | O_APPEND;
    case Access::overwrite:
      return O_WRONLY | O_CREAT | O_TRUNC;
    case Access::createNew:
      return O_WRONLY | O_CREAT | O_EXCL;
  }
  return O_RDONLY;
}

Descriptor openWithFlags(const std::string& path, int flags, unsigned permissions) {
  int file = -1;
  do {
    file = ::open(path.c_str(), flags | O_CLOEXEC, permissions);
  } while (file < 0 && errno == EINTR);
  return Descriptor(file);
}

ssize_t readSome(int file, char* buffer, size_t size) {
  ssize_t count = -1;
  do {
    count = ::read(file, buffer, size);
  } while (count < 0 && errno == EINTR);
  return count;
}

// The claim of a FileLock covers the whole file and belongs to the open file, not to the
// process: two threads exclude each other as two programs do.
bool controlLock(int file, int command, short type, struct flock* found = nullptr) {
  struct flock request {};
  request.l_type = type;
  request.l_whence = SEEK_SET;
  int result = -1;
  do {
    result = ::fcntl(file, command, &request);
  } while (result != 0 && errno == EINTR);
  if (found != nullptr) *found = request;
  return result == 0;
}

// Whoever can read a lock file can also hold it, and keep its owner waiting. Those of older releases were
// open to all.
Descriptor openLockFile(const std::string& path, int access) {
  Descriptor file = openWithFlags(path, access | O_CREAT, kPrivateFile);
  struct stat status {};
  if (file && ::fstat(file.get(), &status) == 0 && (status.st_mode & 077) != 0)
    ::fchmod(file.get(), kPrivateFile);
  return file;
}

// False when the path was removed or replaced since the file was opened.
bool isStillAt(int file, const std::string& path) {
  struct stat opened {};
  struct stat there {};
  return ::fstat(file, &opened) == 0 && ::stat(path.c_str(), &there) == 0 && opened.st_dev == there.st_dev &&
         opened.st_ino == there.st_ino;
}

bool exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

}  // namespace

Descriptor openFile(const std::string& path, Access access, unsigned permissions) {
  return openWithFlags(path, openFlags(access), permissions);
}

Descriptor createSibling(const std::string& path, std::string& siblingPath, unsigned permissions) {
  for (int attempt = 0; attempt < 100; ++attempt) {
    std::array<unsigned char, kSiblingEnding> random{};
    if (::getrandom(random.data(), random.size(), 0) != static_cast<ssize_t>(random.size())) break;
    siblingPath = path;
    for (size_t i = 0; i < random.size(); ++i) {
      const std::string_view characters = kSiblingCharacters[i % 2];
      siblingPath += characters[random[i] % characters.size()];
    }
    Descriptor file = openFile(siblingPath, Access::createNew, permissions);
    if (file || errno != EEXIST) return file;
  }
  return Descriptor();
}

void removeSiblings(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  for (const std::string& name : listFolder(folder + ".").value_or(std::vector<std::string>())) {
    const std::string other = folder + name;
    if (other.starts_with(path) && isSiblingEnding(std::string_view(other).substr(path.size())))
      removeFile(other);
  }
}

void makePrivate(const std::string& path) { ::chmod(path.c_str(), kPrivateFile); }

bool writeAll(int descriptor, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = ::write(descriptor, bytes.data(), bytes.size());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return false;
    bytes.remove_prefix(static_cast<size_t>(count));
  }
  return true;
}

FileReplacement::FileReplacement(std::string target, unsigned permissions) : target_(std::move(target)) {
  struct stat old {};
  const bool replaces = ::stat(target_.c_str(), &old) == 0;
  if (replaces && !S_ISREG(old.st_mode) && !S_ISDIR(old.st_mode)) {  // root could replace a device
    failed_ = true;
    errno = ENOTSUP;
    return;
  }
  // A private file stays private from its first moment.
  if (replaces) permissions = old.st_mode & 0777;
  file_ = createSibling(target_, sibling_, permissions);
  if (!file_) sibling_.clear();
  if (file_ && replaces && ::fchmod(file_.get(), permissions) != 0) failed_ = true;
  if (!file_) failed_ = true;
}

FileReplacement::~FileReplacement() {
  if (sibling_.empty()) return;
  const int before = errno;
  ::unlink(sibling_.c_str());
  errno = before;
}

void FileReplacement::setPermissions(unsigned permissions) {
  if (!failed_) failed_ = ::fchmod(file_.get(), permissions) != 0;
}

bool FileReplacement::write(std::string_view bytes) {
  if (failed_) return false;
  failed_ = !writeAll(file_.get(), bytes);
  return !failed_;
}

bool FileReplacement::finish() {
  if (!failed_ && file_) failed_ = ::fsync(file_.get()) != 0 || !file_.reset();
  return !failed_;
}

bool FileReplacement::commit() {
  if (!finish()) return false;
  failed_ = true;  // for a second call
  if (!replaceFile(sibling_, target_)) return false;
  sibling_.clear();
  return true;
}

bool readFile(const std::string& path, std::string& bytes) {
  bytes.clear();
  const Descriptor file = openFile(path, Access::read);
  struct stat status {};
  if (!file || ::fstat(file.get(), &status) != 0) return false;

  // One byte more than the file holds: the read that finds the end needs room too.
  bytes.resize(S_ISREG(status.st_mode) ? static_cast<size_t>(status.st_size) + 1 : 4096);
  size_t used = 0;
  ssize_t count = 0;
  while ((count = readSome(file.get(), bytes.data() + used, bytes.size() - used)) > 0) {
    used += static_cast<size_t>(count);
    if (used == bytes.size()) bytes.resize(2 * used + 4096);
  }
  bytes.resize(used);
  return count == 0;
}

bool writeFile(const std::string& path, std::string_view bytes, unsigned permissions) {
  FileReplacement file(path, permissions);
  return file.write(bytes) && file.commit();
}

std::string behindOwnLinks(const std::string& path) {
  constexpr int kMostLinks = 40;  // as the system has it, so that a loop ends
  std::filesystem::path file = path;
  for (int links = 0; links < kMostLinks; ++links) {
    struct stat status {};
    if (::lstat(file.c_str(), &status) != 0 || !S_ISLNK(status.st_mode)) break;
    if (status.st_uid != ::geteuid() && status.st_uid != 0) break;
    std::error_code removed;
    file = file.parent_path() / std::filesystem::read_symlink(file, removed);
  }
  return file.string();
}

bool copyFile(const std::string& source, const std::string& target) {
  auto model = fileStatus(target);
  if (!model) model = fileStatus(source);
  return model && copyFile(source, target, model->permissions);
}

bool copyFile(const std::string& source, const std::string& target, unsigned permissions) {
  const Descriptor from = openFile(source, Access::read);
  if (!from) return false;

  FileReplacement to(target, permissions);
  to.setPermissions(permissions);
  std::string buffer(64 * 1024, '\0');
  ssize_t count = 0;
  while ((count = readSome(from.get(), buffer.data(), buffer.size())) > 0) {
    if (!to.write(std::string_view(buffer).substr(0, static_cast<size_t>(count)))) return false;
  }
  return count == 0 && to.commit();
}

bool replaceFile(const std::string& source, const std::string& target) {
  for (int attempt = 1;; ++attempt) {
    if (::rename(source.c_str(), target.c_str()) == 0) return true;
    const bool passing = errno == EINTR || errno == EBUSY;
    if (!passing || attempt == 50) return false;
    ::usleep(10'000);
  }
}

bool removeFile(const std::string& path) { return ::remove(path.c_str()) == 0; }

std::optional<FileStatus> fileStatus(const std::string& path) {
  struct stat status {};
  if (::stat(path.c_str(), &status) != 0) return std::nullopt;
  return FileStatus{.size = static_cast<uint64_t>(status.st_size),
                    .changeStamp = status.st_mtim.tv_sec * int64_t{10'000'000} + status.st_mtim.tv_nsec / 100,
                    .folder = S_ISDIR(status.st_mode),
                    .number = status.st_ino,
                    .permissions = status.st_mode & 0777};
}

int64_t changeStamp(const std::string& path) {
  const auto status = fileStatus(path);
  return status ? status->changeStamp : 0;
}

std::optional<std::vector<std::string>> listFolder(const std::string& path) {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir(path.c_str()), ::closedir);
  if (!folder) return std::nullopt;
  std::vector<std::string> names;
  errno = 0;
  while (const dirent* entry = ::readdir(folder.get())) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  if (errno != 0) return std::nullopt;
  std::sort(names.begin(), names.end());
  return names;
}

bool createFolders(const std::string& path, unsigned permissions) {
  if (const auto status = fileStatus(path); status && status->folder) return true;
  for (size_t end = 0; end != std::string::npos;) {
    end = path.find('/', end + 1);
    if (::mkdir(path.substr(0, end).c_str(), permissions) == 0 || errno == EEXIST) continue;
    // A folder above may refuse new ones and yet hold the next.
    const int reason = errno;
    if (exists(path.substr(0, end))) continue;
    errno = reason;
    return false;
  }
  const auto status = fileStatus(path);
  if (!status) return false;
  if (!status->folder) errno = ENOTDIR;
  return status->folder;
}

std::optional<std::string> ownFolder(const std::string& path) {
  std::error_code missing;
  const std::filesystem::path real = std::filesystem::canonical(path, missing);
  struct stat status;
  if (missing || ::stat(real.c_str(), &status) != 0 || !S_ISDIR(status.st_mode) ||
      status.st_uid != ::geteuid() || (status.st_mode & (S_IWGRP | S_IWOTH)) != 0)
    return std::nullopt;
  for (auto above = real; above != above.root_path();) {
    above = above.parent_path();
    const bool isSafe = ::stat(above.c_str(), &status) == 0 &&
                        ((status.st_mode & S_IWOTH) == 0 || (status.st_mode & S_ISVTX) != 0);
    if (!isSafe) return std::nullopt;
  }
  return real.string();
}

std::string findIgnoringCase(const std::string& path) {
  if (exists(path)) return path;

  std::string found;
  size_t start = 0;
  while (start < path.size()) {
    const size_t end = std::min(path.find('/', start), path.size());
    std::string name = path.substr(start, end - start);
    if (!name.empty() && !exists(found + name)) {
      const auto names = listFolder(found.empty() ? "." : found);
      if (!names) break;
      const auto match = std::find_if(names->begin(), names->end(), [&name](const std::string& other) {
        return other.size() == name.size() && ::strncasecmp(other.data(), name.data(), name.size()) == 0;
      });
      if (match == names->end()) break;
      name = *match;
    }
    found += name;
    if (end < path.size()) found += '/';
    start = end + 1;
  }
  return start < path.size() ? found + path.substr(start) : found;
}

FileLock& FileLock::operator=(FileLock&& other) noexcept {
  if (this == &other) return *this;
  release();
  file_ = std::move(other.file_);
  path_ = std::move(other.path_);
  return *this;
}

FileLock FileLock::take(const std::string& path, bool wait) {
  while (true) {
    FileLock lock;
    Descriptor file = openLockFile(path, O_RDWR);
    if (!file || !controlLock(file.get(), wait ? F_OFD_SETLKW : F_OFD_SETLK, F_WRLCK)) return lock;
    // The last holder may have removed the file between the two steps: then this claim is on a
    // file that nobody else will find.
    if (!isStillAt(file.get(), path)) continue;
    lock.file_ = std::move(file);
    lock.path_ = path;
    return lock;
  }
}

FileLock FileLock::acquire(const std::string& path) { return take(path, true); }

FileLock FileLock::tryAcquire(const std::string& path) { return take(path, false); }

FileLock FileLock::share(const std::string& path) {
  FileLock lock;
  Descriptor file = openLockFile(path, O_RDONLY);
  if (!file || !controlLock(file.get(), F_OFD_SETLK, F_RDLCK)) return lock;
  lock.file_ = std::move(file);
  lock.path_ = path;
  return lock;
}

bool FileLock::isHeld(const std::string& path) {
  const Descriptor file = openFile(path, Access::read);
  struct flock holder {};
  return file && controlLock(file.get(), F_OFD_GETLK, F_WRLCK, &holder) && holder.l_type != F_UNLCK;
}

void FileLock::release() {
  if (!file_) return;
  // Closing is not enough while a process that is just being started still has a copy.
  controlLock(file_.get(), F_OFD_SETLK, F_UNLCK);
  file_.reset();
}

void FileLock::removeAndRelease() {
  if (file_) ::unlink(path_.c_str());
  release();
}

}  // namespace Quellex::platform
