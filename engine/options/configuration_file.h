#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/settings_text.h"

namespace Quellex {

class QXLog;

// The entries of quellex.conf or quellex_dbg.conf by type, and what is wrong with the file.
// Names are in lower case. Not for several threads at once.
class QXOptions {
 public:
  explicit QXOptions(QXLog& log) : log_(log) {}

  // Replaces the entries by those of the file; a missing file gives none.
  void load(const std::filesystem::path& file);

  const SettingsMap& entries() const { return entries_; }

  // The typed value of an entry, or the default when there is none. An unusable value is
  // logged; an integer outside the limits becomes the limit.
  std::string getString(std::string_view name, std::string_view defaultValue) const;
  bool getBool(std::string_view name, bool defaultValue) const;
  int32_t getInt(std::string_view name, int32_t defaultValue, int32_t lowest, int32_t highest) const;

  // Logs, at level 5, the lines without "=" of all files read so far and the names that
  // are no options; then forgets those lines.
  void reportIgnoredLines(const std::function<bool(std::string_view name)>& isKnown);

 private:
  QXLog& log_;
  SettingsMap entries_;
  std::vector<std::string> badLines_;
};

}  // namespace Quellex
