#include "gui/qxfetch/registry_key.h"

namespace Quellex {
namespace {

constexpr size_t kLongestPath = 255;
constexpr std::pair<std::string_view, std::string_view> kRoots[] = {
    {"HKEY_CLASSES_ROOT", "HKCR"}, {"HKEY_LOCAL_MACHINE", "HKLM"},  {"HKEY_USERS", "HKU"},
    {"HKEY_CURRENT_USER", "HKCU"}, {"HKEY_CURRENT_CONFIG", "HKCC"},
};

}  // namespace

std::optional<std::string_view> RegistryKey::RootFromName(std::string_view name) {
  for (const auto& [longName, root] : kRoots) {
    if (name == longName) return root;
  }
  return std::nullopt;
}

bool RegistryKey::outcome(bool succeeded, Error error) {
  lastError_ = succeeded ? kSuccess : key_.valid() ? error : kNoKey;
  return succeeded;
}

bool RegistryKey::open(std::string_view path, bool create) {
  const size_t rootEnd = std::min(path.find('\\'), path.size());
  std::string storePath(RootFromName(path.substr(0, rootEnd)).value_or(""));
  platform::SettingsKey key(storePath.append(path.substr(rootEnd)));
  if (path.size() > kLongestPath || !key.valid()) {
    lastError_ = kBadPath;
  } else if (create ? !key.create() : !key.exists()) {
    lastError_ = create ? kDenied : kNotFound;
  } else {
    lastError_ = kSuccess;
    path_ = std::move(storePath);
    key_ = std::move(key);
  }
  return lastError_ == kSuccess;
}

std::optional<RegistryKey::Info> RegistryKey::QueryInfo() {
  if (!outcome(key_.exists(), kNotFound)) return std::nullopt;
  return Info{key_.subkeys().size(), key_.names().size()};
}

std::optional<uint32_t> RegistryKey::ReadDword(std::string_view name) {
  const auto number = key_.readNumber(name);
  outcome(number.has_value(), kNotFound);
  return number;
}

std::optional<std::string> RegistryKey::getStringValue(std::string_view name, size_t size) {
  auto text = key_.readText(name);
  return outcome(text && text->size() <= size, text ? kMoreData : kNotFound) ? text : std::nullopt;
}

bool RegistryKey::WriteDword(std::string_view name, uint32_t number) {
  return outcome(key_.writeNumber(name, number), kDenied);
}

bool RegistryKey::WriteString(std::string_view name, std::string_view text) {
  return outcome(key_.writeText(name, text), kDenied);
}

bool RegistryKey::DeleteValue(std::string_view name) { return outcome(key_.remove(name), kNotFound); }

std::optional<RegistryKey::NamedValue> RegistryKey::EnumValue(bool restart) {
  if (restart) valueIndex_ = 0;
  const std::vector<std::string> names = key_.names();
  if (!outcome(valueIndex_ < names.size(), kNoMoreValues)) return std::nullopt;
  const std::string& name = names[valueIndex_++];
  auto value = key_.read(name);
  if (!outcome(value.has_value(), kNotFound)) return std::nullopt;
  return NamedValue{name, std::move(*value)};
}

bool RegistryKey::DeleteKey(std::string_view subkey) {
  platform::SettingsKey key((path_ + '\\').append(subkey));
  if (!key.exists()) return outcome(false, kNotFound);
  return outcome(key.subkeys().empty() && key.removeKey(), kDenied);
}

}  // namespace Quellex
