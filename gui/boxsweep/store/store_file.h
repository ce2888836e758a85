#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "gui/common/raised_error.h"
#include "platform/file.h"

namespace Quellex {

// Which files a scan takes, and how it tells the user of the others.
struct ScanLimit {
  int64_t bytes = 0;  // 0 or less: an eighth of the free memory
  std::function<void(const std::string& line)> ToList = [](const std::string&) {};
};

// A file that is read by position: it takes no memory, and may shrink meanwhile. Until it is open it is
// empty. Failures are logged.
class StoreFile {
 public:
  // A path that ends with "/" names none, and is no failure.
  void loadBinary(const std::string& path, const ScanLimit& limit);

  int64_t size() const { return status_ ? static_cast<int64_t>(status_->size) : 0; }
  // Whether it was written or replaced since it was opened.
  bool hasChanged() const { return platform::fileStatus(path_) != status_; }

  // These raise a RaisedError unless all the bytes are there.
  void requireBytes(int64_t offset, int64_t count) const;
  std::string getBytes(int64_t offset, int64_t count) const;

 private:
  std::string path_;
  platform::Descriptor file_;
  std::optional<platform::FileStatus> status_;
};

// Bytes were asked for that a buffer or file doesn't hold. The second also tells the log.
inline RaisedError outOfBounds() { return {static_cast<int32_t>(0x80040200), "Index out of bounds"}; }
RaisedError loggedOutOfBounds();

}  // namespace Quellex
