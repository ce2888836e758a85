#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/files.h"
#include "engine/base/limit.h"

namespace Quellex {

// Holds what has arrived of a message: the first 131,072 bytes in memory, the rest in a temporary
// file that nobody else sees. Ordinary messages never touch the disk, large ones don't grow the
// process. Append everything first, then read.
class MessageSpool {
 public:
  static constexpr size_t kMemoryPart = usualOrSmall(0x20000, 64);

  // False when the temporary file can't be created or written; what fitted in memory is kept.
  bool append(std::string_view bytes);
  // Copies exactly `length` bytes from `offset` on. False when there aren't as many, or the file
  // can't be read.
  bool read(char* buffer, uint64_t offset, size_t length);
  uint64_t size() const { return memory_.size() + fileSize_; }
  void clear();

 private:
  std::string memory_;
  FileStream file_;
  uint64_t fileSize_ = 0;
};

}  // namespace Quellex
