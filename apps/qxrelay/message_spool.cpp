/*
 * Fills memory_ to its limit before anything goes to the file, so a byte's place in the file is
 * its message offset less memory_.size().
 */
#include "apps/qxrelay/message_spool.h"

#include <algorithm>

namespace Quellex {

bool MessageSpool::append(std::string_view bytes) {
  const std::string_view first = bytes.substr(0, kMemoryPart - memory_.size());
  memory_ += first;
  bytes.remove_prefix(first.size());
  if (bytes.empty()) return true;

  if (!file_) file_.reset(std::tmpfile());
  if (!file_) return false;
  const size_t written = std::fwrite(bytes.data(), 1, bytes.size(), file_.get());
  fileSize_ += written;
  return written == bytes.size();
}

bool MessageSpool::read(char* buffer, uint64_t offset, size_t length) {
  // Subtracting after the first test can't wrap around, whereas offset + length could.
  if (offset > size() || length > size() - offset) return false;
  if (offset < memory_.size()) {
    const size_t fromMemory = memory_.copy(buffer, length, offset);
    buffer += fromMemory;
    offset += fromMemory;
    length -= fromMemory;
  }
  // Must come before the seek: file_ is still null when nothing has spilled over.
  if (length == 0) return true;
  return ::fseeko(file_.get(), static_cast<off_t>(offset - memory_.size()), SEEK_SET) == 0 &&
         std::fread(buffer, 1, length, file_.get()) == length;
}

void MessageSpool::clear() {
  memory_.clear();
  file_.reset();
  fileSize_ = 0;
}

}  // namespace Quellex
