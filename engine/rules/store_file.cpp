#include "engine/rules/store_file.h"

#include <cerrno>

#include "engine/base/data_file.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr const char* kLockEnding = ".lock";

}  // namespace

TextSource sourceOf(std::string_view text) {
  return [text](const TextSink& sink) {
    constexpr size_t kPiece = 1 << 16;
    for (size_t at = 0; at < text.size(); at += kPiece) sink(text.substr(at, kPiece));
    return true;
  };
}

platform::FileLock lockStoreFile(const std::string& path) {
  auto lock = platform::FileLock::acquire(path + kLockEnding);
  if (lock) platform::removeSiblings(path);
  return lock;
}

bool wasStoreFileUsed(const std::string& path) {
  return platform::fileStatus(path + kLockEnding).has_value();
}

bool writeStoreFile(const std::string& path, const std::function<void(const TextSink&)>& write) {
  gzbf file;
  if (!file.openWrite(path, {.digest = true, .ownerOnly = true, .quick = true})) return false;
  write([&](std::string_view piece) { file.write(piece); });
  return file.close();
}

StoreFileState readStoreFile(const std::string& path, const std::function<bool(const TextSource&)>& read) {
  std::string bytes;
  if (!platform::readFile(path, bytes)) {
    if (errno == ENOENT) return StoreFileState::missing;
    const bool full = errno == EMFILE || errno == ENFILE || errno == ENOMEM;
    return full ? StoreFileState::unclear : StoreFileState::bad;
  }
  gzbf file;
  file.openBytes(bytes, {});
  const bool good = read([&](const TextSink& sink) { return streamDataFile(file, sink); });
  return good ? StoreFileState::good : StoreFileState::bad;
}

}  // namespace Quellex
