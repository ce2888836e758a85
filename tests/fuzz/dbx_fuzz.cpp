// Reads store files that hold anything. The input lies behind a good signature, whose kind its first byte
// chooses.

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "apps/common/installation.h"
#include "gui/boxsweep/store/dbx.h"
#include "platform/settings_store.h"

namespace Quellex {
namespace {

// An installation of its own, for the file and the log.
struct Scratch {
  Scratch() {
    folder = ::mkdtemp(folder.data());
    ::setenv("QUELLEX_HOME", folder.c_str(), 1);
    platform::SettingsKey(kProductKey).writeText("ApplicationPath", folder + "/");
  }
  ~Scratch() { std::filesystem::remove_all(folder); }

  std::string folder = std::filesystem::temp_directory_path() / "dbx_fuzz-XXXXXX";
};

void readAll(std::string bytes) {
  static const Scratch scratch;
  const std::string path = scratch.folder + "/store.dbx";
  const char* const kind = bytes[0] & 1 ? "\xC6" : "\xC5";
  bytes.replace(
      0, 16, "\xCF\xAD\x12\xFE" + (kind + std::string("\xFD\x74\x6F\x66\xE3\xD1\x11\x9A\x4E\x00\xC0", 11)));
  std::ofstream(path) << bytes;

  CDbx dbx;
  if (!dbx.openFile(path, {.bytes = INT32_MAX})) return;
  for (const CDbx::Item item : dbx.Folders()) dbx.readFolder(item);
  for (const CDbx::Item item : dbx.EMails()) {
    const CEmail email = dbx.readEmail(item);
    fileTimeToString(email.MailDate.value_or(0));
    if (dbx.getBody(email.DataOffset, 1000).size() > 1000) std::abort();
  }
  if (dbx.hasChanged()) std::abort();
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size > 0) Quellex::readAll({reinterpret_cast<const char*>(data), size});
  return 0;
}
