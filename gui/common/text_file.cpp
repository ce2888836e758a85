#include "gui/common/text_file.h"

#include "engine/base/text.h"
#include "gui/common/raised_error.h"
#include "platform/code_page.h"
#include "platform/file.h"

namespace Quellex {

std::optional<std::string> readTextFile(const std::string& path) {
  std::string bytes;
  if (platform::readFile(path, bytes)) return platform::utf8FromWindows1252(withoutByteOrderMark(bytes));
  if (errno != ENOENT) throw RaisedError::ofFile(path);
  return std::nullopt;
}

void writeTextFile(const std::string& path, std::string_view text, bool secret) {
  const std::string bytes = platform::windows1252FromUtf8(text);
  const std::string place = platform::behindOwnLinks(path);
  platform::FileReplacement file(place);
  if (secret) file.setPermissions(platform::kPrivateFile);
  if (!file.write(bytes) || !file.commit()) throw RaisedError::ofFile(place);
}

}  // namespace Quellex
