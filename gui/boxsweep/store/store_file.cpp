/*
 * Opens a file for reading by position, after checking its size against the scan limit.
 * loadBinary() must come first; until it succeeds the size is 0, and a request for any byte is out
 * of bounds.
 */
#include "gui/boxsweep/store/store_file.h"

#include <unistd.h>

#include "gui/common/console_log.h"
#include "platform/memory.h"

namespace Quellex {
namespace {

// Empty when the file may be read.
std::string objectionTo(const std::string& path, uint64_t size, int64_t limit) {
  // A file of exactly the limit passes. The cast is sound because the limit is above 0 here.
  if (limit > 0) return size > static_cast<uint64_t>(limit) ? path + " larger than scan limit." : "";
  return size > platform::availableMemory() / 8 ? "Insufficient physical memory available to scan " + path
                                                : "";
}

}  // namespace

RaisedError loggedOutOfBounds() {
  WriteLog("CString::getBytes Error " + outOfBounds().text());
  return outOfBounds();
}

void StoreFile::loadBinary(const std::string& path, const ScanLimit& limit) {
  *this = {};
  if (path.ends_with('/')) return;
  path_ = platform::findIgnoringCase(path);
  // Taken before the file is opened, so that a write in between shows up in hasChanged().
  const auto status = platform::fileStatus(path_);
  if (!status) return LogError("loadBinary", RaisedError::ofFile(path));
  WriteTrace("filesize = " + std::to_string(status->size));

  if (const std::string objection = objectionTo(path, status->size, limit.bytes); !objection.empty()) {
    limit.ToList(objection);
    return WriteLog(objection);
  }
  // What has no size may be a pipe, whose opening would wait.
  if (status->size == 0) return;
  file_ = platform::openFile(path_, platform::Access::read);
  if (!file_) return LogError("loadBinary", RaisedError::ofFile(path));
  // Set only now, so that size() stays 0 after each of the returns above.
  status_ = status;
  WriteTrace("Get file_handle");
  WriteTrace("End of loadBinary.  No Exceptions");
}

void StoreFile::requireBytes(int64_t offset, int64_t count) const {
  if (offset < 0 || count < 0 || offset + count > size()) throw loggedOutOfBounds();
}

std::string StoreFile::getBytes(int64_t offset, int64_t count) const {
  requireBytes(offset, count);
  std::string bytes(count, '\0');
  // The size is the one from the opening. A file that has shrunk since gives fewer bytes, which
  // counts as out of bounds.
  if (count > 0 && ::pread(file_.get(), bytes.data(), bytes.size(), offset) != count)
    throw loggedOutOfBounds();
  return bytes;
}

}  // namespace Quellex
