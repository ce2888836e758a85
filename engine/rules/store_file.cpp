#include "engine/rules/store_file.h"

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/base/site_settings.h"

namespace Quellex {

platform::FileLock lockStoreFile(const std::string& path) {
  auto lock = platform::FileLock::acquire(path + ".lock");
  if (lock) platform::removeSiblings(path);
  return lock;
}

bool writeStoreFile(const std::string& path, const std::function<void(const TextSink&)>& write) {
  gzbf file;
  if (!file.openWrite(path, {.digest = true, .ownerOnly = true})) return false;
  write([&](std::string_view piece) { file.write(piece); });
  return file.close();
}

bool readStoreFile(const std::string& path, QXLog& log, const std::function<bool(std::string_view)>& read) {
  std::string bytes;
  if (!platform::readFile(path, bytes)) {
    debugLog(log, 1, "%s can't be read\n", path.c_str());
    return false;
  }
  const auto text = openDataFile(bytes, SiteSettings(), false);
  if (text && read(*text)) return true;

  debugLog(log, 1, "%s is damaged; it is kept as %s.damaged\n", path.c_str(), path.c_str());
  platform::replaceFile(path, path + ".damaged");
  return false;
}

}  // namespace Quellex
