#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

class QXLog;

// The reader of quellex.conf and quellex_dbg.conf: lines "name = value" of any length,
// ended by LF or CR LF. Blank lines and lines that begin with "#" are left out; a
// backslash at the end joins a line with the next one that is neither. A value may stand
// in quotes. A later line with the same name wins. Names keep their case.
//
// Not for several threads at once.
class QXOptions {
 public:
  explicit QXOptions(QXLog& log) : log_(log) {}

  // Replaces the entries by those of the file; a missing file gives none.
  void load(const std::filesystem::path& file);

  const std::map<std::string, std::string, std::less<>>& entries() const { return entries_; }

  // The typed value of an entry, or the default when there is none. An unusable value is
  // logged; an integer outside the limits becomes the limit.
  std::string getString(std::string_view name, std::string_view defaultValue) const;
  bool getBool(std::string_view name, bool defaultValue) const;
  int32_t getInt(std::string_view name, int32_t defaultValue, int32_t lowest, int32_t highest) const;

  // Logs, at level 5, the lines without "=" of all files read so far and the names that
  // are no options; then forgets those lines.
  void reportIgnoredLines(const std::function<bool(std::string_view name)>& isKnown);

 private:
  void parseLine(std::string_view line);

  QXLog& log_;
  std::map<std::string, std::string, std::less<>> entries_;
  std::vector<std::string> badLines_;
};

}  // namespace Quellex
