#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

namespace Quellex {

// A text file to which a program adds dated entries:
//
//   Mon Jan  1 12:00:00 2024 : Listening::127.0.0.1:8888
//
// Before an entry that finds the file above its size limit, the file takes the place of its one
// older generation and a new one begins. Any thread may write; entries never mix. They tell of
// private mail, so only the owner may read either file.
class LogFile {
 public:
  LogFile(std::string path, std::string olderPath, uint64_t sizeLimit);

  // False when the entry could not be written; it is then lost.
  bool write(std::string_view text);

 private:
  std::mutex mutex_;
  const std::string path_;
  const std::string olderPath_;
  const uint64_t sizeLimit_;
};

}  // namespace Quellex
