#include "engine/rules/store_file.h"

#include <algorithm>
#include <cerrno>
#include <random>

#include "engine/base/data_file.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr const char* kLockEnding = ".lock";
constexpr std::string_view kIdentityMark = "\nidentity ";

}  // namespace

TextSource sourceOf(std::string_view text) {
  return [text](const TextSink& sink) {
    constexpr size_t kPiece = 1 << 16;
    for (size_t at = 0; at < text.size(); at += kPiece) sink(text.substr(at, kPiece));
    return true;
  };
}

std::string newStoreIdentity() {
  std::random_device random;
  return formatString("%08x%08x", random(), random());
}

platform::FileLock lockStoreFile(const std::string& path) {
  auto lock = platform::FileLock::acquire(path + kLockEnding);
  if (lock) platform::removeSiblings(path);
  return lock;
}

bool wasStoreFileUsed(const std::string& path) {
  return platform::fileStatus(path + kLockEnding).has_value();
}

bool writeStoreFile(const std::string& path, std::string_view identity,
                    const std::function<void(const TextSink&)>& write) {
  gzbf file;
  if (!file.openWrite(path, {.digest = true, .ownerOnly = true, .quick = true})) return false;
  write([&](std::string_view piece) { file.write(piece); });
  file.write(kIdentityMark);
  file.write(identity);
  return file.close();
}

StoreFileState readStoreFile(const std::string& path, const std::function<bool(const TextSource&)>& read,
                             std::string& identity) {
  std::string bytes;
  if (!platform::readFile(path, bytes)) {
    if (errno == ENOENT) return StoreFileState::missing;
    const bool full = errno == EMFILE || errno == ENFILE || errno == ENOMEM;
    return full ? StoreFileState::unclear : StoreFileState::bad;
  }
  gzbf file;
  file.openBytes(bytes, {});
  constexpr size_t kEnding = kIdentityMark.size() + kOldStore.size();
  std::string ending;
  const bool good = read([&](const TextSink& sink) {
    return streamDataFile(file, [&](std::string_view piece) {
      sink(piece);
      ending += piece.substr(piece.size() - std::min(piece.size(), kEnding));
      ending.erase(0, ending.size() - std::min(ending.size(), kEnding));
    });
  });
  identity = ending.starts_with(kIdentityMark) ? ending.substr(kIdentityMark.size()) : kOldStore;
  return good ? StoreFileState::good : StoreFileState::bad;
}

}  // namespace Quellex
