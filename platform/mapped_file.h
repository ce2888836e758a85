#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace Quellex::platform {

// A whole file in memory, for reading; the system brings in the pages that are looked at. The file may
// be removed or replaced meanwhile, but nobody may write into it. Any number of threads may read.
class MappedFile {
 public:
  MappedFile() = default;
  // A file that is empty or can't be read gives no bytes; errno tells why.
  explicit MappedFile(const std::string& path);
  explicit MappedFile(int descriptor);  // which may be closed afterwards
  MappedFile(MappedFile&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  MappedFile& operator=(MappedFile&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~MappedFile();

  explicit operator bool() const { return !bytes_.empty(); }
  std::string_view bytes() const { return bytes_; }

 private:
  std::string_view bytes_;
};

}  // namespace Quellex::platform
