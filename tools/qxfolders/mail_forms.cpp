#include "tools/qxfolders/mail_forms.h"

#include <algorithm>
#include <fstream>

#include "engine/base/regex.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr std::string_view kMessageLine = "From ";

}  // namespace

bool isMaildir(const std::filesystem::path& folder) {
  std::error_code ignored;
  const auto has = [&](const char* name) { return std::filesystem::is_directory(folder / name, ignored); };
  return has("cur") && (has("new") || has("tmp"));
}

std::vector<std::filesystem::path> foldersInMaildir(const std::filesystem::path& cur) {
  std::error_code ignored;
  const std::filesystem::path path = std::filesystem::canonical(cur, ignored), maildir = path.parent_path();
  if (path.filename() != "cur" || !isMaildir(maildir)) return {};
  std::vector<std::filesystem::path> inside;
  const auto collect = [&](const std::filesystem::path& place, const std::string& start) {
    for (const std::string& name : platform::listFolder(place).value_or(std::vector<std::string>())) {
      const bool holdsFolders = name.ends_with(".sbd") && !std::filesystem::is_empty(place / name, ignored);
      if (name.starts_with(start) && (holdsFolders || isMaildir(place / name)))
        inside.push_back(place / name);
    }
  };
  collect(maildir, "");
  collect(maildir.parent_path(), maildir.filename().string() + ".");
  return inside;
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

bool isCompressed(std::string_view message) {
  // gzip, bzip2, xz, zstd, and Dovecot's own form of lz4
  constexpr std::string_view kStarts[] = {"\x1F\x8B", "BZh", "\xFD\x37zXZ", "\x28\xB5\x2F\xFD",
                                          "Dovecot-LZ4"};
  return std::ranges::any_of(kStarts, [&](std::string_view start) { return message.starts_with(start); });
}

}  // namespace Quellex
