#include "tools/qxfolders/mail_forms.h"

#include <fstream>

#include "engine/base/regex.h"

namespace Quellex {
namespace {

constexpr std::string_view kMessageLine = "From ";

}  // namespace

bool isMaildir(const std::filesystem::path& folder) {
  std::error_code ignored;
  const auto has = [&](const char* name) { return std::filesystem::is_directory(folder / name, ignored); };
  return has("cur") && (has("new") || has("tmp"));
}

bool isMbox(const std::filesystem::path& file) {
  std::string start(kMessageLine.size(), '\0');
  std::ifstream(file).read(start.data(), start.size());
  return start == kMessageLine || hasMboxIndex(file);
}

bool hasMboxIndex(const std::filesystem::path& file) {
  std::error_code ignored;
  return std::filesystem::exists(file.string().append(kMboxIndexEnding), ignored);
}

bool holdsSeveralMessages(std::string_view text) {
  // Below the "From " line of a further message stand fields, among them one that hardly a message lacks.
  static const QXRegex furtherMessage(
      R"(\nFrom .*\n(?:[!-9;-~]+:.*\n(?:[ \t].*\n)*+)*?(?i:From|Date|Subject|Received|Message-ID):)");
  return text.starts_with(kMessageLine) && furtherMessage.matches(text);
}

}  // namespace Quellex
