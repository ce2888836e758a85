#include "platform/settings_store.h"

#include <errno.h>

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "platform/file.h"
#include "platform/user_folder.h"

// A key is a folder, each part of its path one level. A value is a file in it: one line with the
// type and the name, then the data as it is. "=" begins the name of each such file, which the name
// of a key can't. Everyone who changes a key holds its lock, so that one name does for new files.
// The file ".name" holds the key's name as it was given.
namespace Quellex::platform {

namespace {

constexpr std::string_view kText = "text";
constexpr std::string_view kNumber = "number";
constexpr std::string_view kBytes = "bytes";
constexpr std::string_view kExpandable = "expandable";
constexpr std::string_view kTexts = "texts";  // each ends with a zero byte

constexpr std::string_view kRoots[] = {"hklm", "hkcu", "hkcr", "hku", "hkcc"};

struct StoredValue {
  std::string_view type;
  std::string_view name;
  std::string_view data;
};

std::optional<StoredValue> parseFile(std::string_view content) {
  const size_t lineEnd = content.find('\n');
  if (lineEnd == std::string_view::npos) return std::nullopt;
  const std::string_view line = content.substr(0, lineEnd);
  const size_t blank = line.find(' ');
  if (blank == std::string_view::npos) return std::nullopt;
  return StoredValue{line.substr(0, blank), line.substr(blank + 1), content.substr(lineEnd + 1)};
}

std::optional<uint32_t> parseNumber(std::string_view data) {
  // A file that somebody edited by hand ends with a line end.
  if (data.ends_with('\n')) data.remove_suffix(1);
  uint32_t number = 0;
  const auto [end, error] = std::from_chars(data.data(), data.data() + data.size(), number);
  if (error != std::errc() || end != data.data() + data.size()) return std::nullopt;
  return number;
}

SettingTexts parseTexts(std::string_view data) {
  SettingTexts texts;
  for (size_t end = 0; (end = data.find('\0')) != data.npos; data.remove_prefix(end + 1)) {
    texts.emplace_back(data.substr(0, end));
  }
  return texts;
}

// Creates the key at `path`, which lives in `folder`, after those above it.
bool createKey(std::string_view path, const std::string& folder) {
  if (fileStatus(folder)) return true;
  const size_t parentEnd = path.rfind('\\');
  if (parentEnd == path.npos) return createFolders(folder, 0700);
  if (!createKey(path.substr(0, parentEnd), folder.substr(0, folder.rfind('/'))) ||
      !createFolders(folder, 0700)) {
    return false;
  }
  // Without this file the key is still there, under its name in lower case.
  const Descriptor name = openFile(folder + "/.name", Access::createNew, kPrivateFile);
  if (name) writeAll(name.get(), path.substr(parentEnd + 1));
  return true;
}

std::string folderFor(std::string_view path) {
  std::string folder = userFolder();
  int parts = 0;
  for (size_t start = 0; start <= path.size(); ++parts) {
    const size_t end = std::min(path.find('\\', start), path.size());
    const std::string part = fileNameFor(path.substr(start, end - start));
    if (part.empty() || (parts == 0 && std::ranges::count(kRoots, part) == 0)) return {};
    folder += '/';
    folder += part;
    start = end + 1;
  }
  return parts > 1 ? folder : std::string();
}

}  // namespace

SettingsKey::SettingsKey(std::string_view path) : path_(path), folder_(folderFor(path)) {}

bool SettingsKey::exists() const { return valid() && fileStatus(folder_); }

bool SettingsKey::create() {
  if (!valid()) errno = EINVAL;
  return valid() && createKey(path_, folder_);
}

bool SettingsKey::removeKey() {
  if (!exists()) return false;
  std::error_code error;
  std::filesystem::remove_all(folder_, error);
  errno = error.value();
  return !error;
}

std::vector<std::string> SettingsKey::subkeys() const {
  std::vector<std::string> names;
  if (!valid()) return names;
  for (const std::string& file : listFolder(folder_).value_or(std::vector<std::string>())) {
    if (file.starts_with('=') || file.starts_with('.')) continue;
    std::string name;
    readFile(folder_ + "/" + file + "/.name", name);
    names.push_back(name.empty() ? file : name);
  }
  return names;
}

std::string SettingsKey::fileOf(std::string_view name) const { return folder_ + "/=" + fileNameFor(name); }

std::optional<SettingValue> SettingsKey::read(std::string_view name) const {
  std::string content;
  if (!valid() || !readFile(fileOf(name), content)) return std::nullopt;
  const auto stored = parseFile(content);
  if (!stored) return std::nullopt;

  if (stored->type == kText) return SettingValue(std::string(stored->data));
  if (stored->type == kBytes) return SettingValue(SettingBytes(stored->data.begin(), stored->data.end()));
  if (stored->type == kExpandable) return SettingValue(ExpandableText{std::string(stored->data)});
  if (stored->type == kTexts) return SettingValue(parseTexts(stored->data));
  const auto number = stored->type == kNumber ? parseNumber(stored->data) : std::nullopt;
  return number ? std::optional<SettingValue>(*number) : std::nullopt;
}

std::optional<std::string> SettingsKey::readText(std::string_view name) const {
  auto value = read(name);
  if (!value || !std::holds_alternative<std::string>(*value)) return std::nullopt;
  return std::get<std::string>(std::move(*value));
}

std::optional<uint32_t> SettingsKey::readNumber(std::string_view name) const {
  const auto value = read(name);
  if (!value || !std::holds_alternative<uint32_t>(*value)) return std::nullopt;
  return std::get<uint32_t>(*value);
}

bool SettingsKey::writeText(std::string_view name, std::string_view text) { return write(name, kText, text); }

bool SettingsKey::writeNumber(std::string_view name, uint32_t number) {
  return write(name, kNumber, std::to_string(number));
}

bool SettingsKey::writeBytes(std::string_view name, const SettingBytes& bytes) {
  return write(name, kBytes, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
}

bool SettingsKey::writeExpandableText(std::string_view name, std::string_view text) {
  return write(name, kExpandable, text);
}

bool SettingsKey::writeTexts(std::string_view name, const SettingTexts& texts) {
  std::string data;
  for (const std::string& text : texts) data.append(text).push_back('\0');
  return write(name, kTexts, data);
}

std::optional<uint32_t> SettingsKey::addToNumber(std::string_view name, uint32_t amount) {
  const FileLock lock = lockForWriting();
  if (!lock) return std::nullopt;
  const uint32_t sum = readNumber(name).value_or(0) + amount;
  if (!replace(name, kNumber, std::to_string(sum))) return std::nullopt;
  return sum;
}

bool SettingsKey::remove(std::string_view name) {
  // Reading first spares the lock, and creates no key, when there is nothing to remove.
  if (!valid() || !fileStatus(fileOf(name))) return false;
  const FileLock lock = lockForWriting();
  return lock && removeFile(fileOf(name));
}

std::vector<std::string> SettingsKey::names() const {
  std::vector<std::string> names;
  if (!valid()) return names;
  for (const std::string& file : listFolder(folder_).value_or(std::vector<std::string>())) {
    std::string content;
    if (!file.starts_with('=') || !readFile(folder_ + "/" + file, content)) continue;
    if (const auto stored = parseFile(content)) names.emplace_back(stored->name);
  }
  return names;
}

bool SettingsKey::write(std::string_view name, std::string_view type, std::string_view data) {
  const FileLock lock = lockForWriting();
  return lock && replace(name, type, data);
}

FileLock SettingsKey::lockForWriting() {
  if (!valid()) {
    errno = EINVAL;
    return {};
  }
  const std::string path = folder_ + "/.lock";
  FileLock lock = FileLock::acquire(path);
  if (!lock && errno == ENOENT && create()) lock = FileLock::acquire(path);
  return lock;
}

// The caller holds the lock. Nothing here waits for the disk: the daemon counts every message, and
// the promise is to other processes, not to a machine that loses its power.
bool SettingsKey::replace(std::string_view name, std::string_view type, std::string_view data) {
  if (name.find('\n') != std::string_view::npos) {
    errno = EINVAL;
    return false;
  }
  std::string content;
  content.reserve(type.size() + name.size() + data.size() + 2);
  content.append(type).append(" ").append(name).append("\n").append(data);

  const std::string path = folder_ + "/.new";
  Descriptor file = openFile(path, Access::overwrite, kPrivateFile);
  return file && writeAll(file.get(), content) && file.reset() && replaceFile(path, fileOf(name));
}

}  // namespace Quellex::platform
