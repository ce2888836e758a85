#include "engine/rules/store_file.h"

#include "engine/base/data_file.h"
#include "engine/base/log.h"

namespace Quellex {

TextSource sourceOf(std::string_view text) {
  return [text](const TextSink& sink) {
    constexpr size_t kPiece = 1 << 16;
    for (size_t at = 0; at < text.size(); at += kPiece) sink(text.substr(at, kPiece));
    return true;
  };
}

platform::FileLock lockStoreFile(const std::string& path) {
  auto lock = platform::FileLock::acquire(path + ".lock");
  if (lock) platform::removeSiblings(path);
  return lock;
}

bool writeStoreFile(const std::string& path, const std::function<void(const TextSink&)>& write) {
  gzbf file;
  if (!file.openWrite(path, {.digest = true, .ownerOnly = true, .quick = true})) return false;
  write([&](std::string_view piece) { file.write(piece); });
  return file.close();
}

bool readStoreFile(const std::string& path, QXLog& log, const std::function<bool(const TextSource&)>& read) {
  std::string bytes;
  if (!platform::readFile(path, bytes)) {
    debugLog(log, 1, "%s can't be read\n", path.c_str());
    return false;
  }
  gzbf file;
  file.openBytes(bytes, {});
  if (read([&](const TextSink& sink) { return streamDataFile(file, sink); })) return true;

  debugLog(log, 1, "%s is damaged; it is kept as %s.damaged\n", path.c_str(), path.c_str());
  platform::replaceFile(path, path + ".damaged");
  return false;
}

}  // namespace Quellex
