#include "gui/common/text_file.h"

#include <algorithm>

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
  platform::FileReplacement file(path);
  if (secret) file.setPermissions(platform::kPrivateFile);
  if (!file.write(bytes) || !file.commit()) throw RaisedError::ofFile(path);
}

std::vector<std::string_view> linesOf(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    lines.emplace_back(text.begin(),
                       std::ranges::find_if(text, [](char c) { return c == '\r' || c == '\n'; }));
    text.remove_prefix(lines.back().size());
    text.remove_prefix(text.starts_with("\r\n") ? 2 : text.empty() ? 0 : 1);
  }
  return lines;
}

}  // namespace Quellex
