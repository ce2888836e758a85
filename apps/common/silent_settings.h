#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/settings_text.h"
#include "engine/base/text.h"

namespace Quellex {

// What holds where quellex.conf has no line for a setting: one table for the daemon, the proxy, the folder
// scanner and the windows. A setting that is missing here is then empty, off or 0.
struct SilentSetting {
  std::string_view key;
  std::string_view value;
  // Whether the engine is given this value as if the user had written it. Where not, the engine's own default
  // is the same, and rule files may choose another.
  bool isPassedOn = false;
};

std::span<const SilentSetting> silentSettings();

std::string_view silentSetting(std::string_view key);
// What a file says, or else the table. A line whose text is no value counts as none: numbers, pairs
// "low:high" and switches need their like.
std::string settingIn(const SettingsMap& file, std::string_view key);
bool isValueOf(std::string_view key, std::string_view text);
// "auto" leaves an option to the engine. It may be written as a yes may: "Auto # mine".
bool isAutomatic(std::string_view text);

inline int32_t silentNumber(std::string_view key) { return leadingInt(silentSetting(key)); }
inline bool silentSwitch(std::string_view key) { return silentSetting(key) == "yes"; }

}  // namespace Quellex
