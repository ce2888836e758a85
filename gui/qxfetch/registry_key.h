#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/settings_store.h"

namespace Quellex {

// A key of the settings store, named by its whole path: "HKEY_LOCAL_MACHINE\Software\...". Every
// operation leaves its outcome in lastError(), as the logs carry it.
class RegistryKey {
 public:
  enum Error {
    kSuccess = 0,
    kNotFound = 2,
    kDenied = 5,
    kNoKey = 6,
    kBadPath = 87,
    kMoreData = 234,
    kNoMoreValues = 259
  };
  static constexpr size_t kReadSize = 255;

  struct Info {
    size_t subkeys = 0;
    size_t values = 0;
  };
  struct NamedValue {
    std::string name;
    platform::SettingValue value;
  };

  // "HKLM" for "HKEY_LOCAL_MACHINE", and so on; the case counts.
  static std::optional<std::string_view> RootFromName(std::string_view name);

  // After a failure the key that was open stays so.
  bool openKeyAbs(std::string_view path) { return open(path, false); }
  bool Create(std::string_view path) { return open(path, true); }

  std::optional<Info> QueryInfo();
  std::optional<uint32_t> ReadDword(std::string_view name);
  // Nothing for a text of more than `size` bytes.
  std::optional<std::string> getStringValue(std::string_view name, size_t size = kReadSize);
  bool WriteDword(std::string_view name, uint32_t number);
  bool WriteString(std::string_view name, std::string_view text);
  bool DeleteValue(std::string_view name);
  // One value after the other. Deleting one moves those behind it forward.
  std::optional<NamedValue> EnumValue(bool restart);
  // Only one without subkeys of its own.
  bool DeleteKey(std::string_view subkey);

  Error lastError() const { return lastError_; }

 private:
  bool open(std::string_view path, bool create);
  // Notes `error`, or that no key is open, unless all went well.
  bool outcome(bool succeeded, Error error);

  std::string path_;  // as the store names it; empty while no key is open
  platform::SettingsKey key_{path_};
  size_t valueIndex_ = 0;
  Error lastError_ = kSuccess;
};

}  // namespace Quellex
