/*
 * Turns the text of a settings file into entries found by name and reads them as text, yes/no or
 * integer. A getter returns the caller's default for an absent name and logs a value it can't use.
 * Reporting is a separate step after loading, because only the caller can tell which names are
 * known.
 */
#include "engine/options/configuration_file.h"

#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/options/catalogue.h"

namespace Quellex {

void QXOptions::load(const std::filesystem::path& file) {
  const auto read = settingsEntries(readFile(file).value_or(""));
  entries_ = settingsOf(read);
  for (const SettingsEntry& entry : read) {
    // These lines add up over several loads while the entries are replaced, so a later report
    // covers the bad lines of each file but only the names of the last one.
    if (!entry.isSetting() && !entry.isRemark()) badLines_.push_back(entry.value);
  }
}

std::string QXOptions::getString(std::string_view name, std::string_view defaultValue) const {
  const auto entry = entries_.find(name);
  // Only a missing entry brings the default; one that is present but empty gives "".
  return std::string(entry == entries_.end() ? defaultValue : entry->second);
}

bool QXOptions::getBool(std::string_view name, bool defaultValue) const {
  const auto entry = entries_.find(name);
  if (entry == entries_.end()) return defaultValue;
  const std::string& value = entry->second;
  if (const auto choice = yesOrNo(value)) return *choice;
  const char* kept = defaultValue ? "yes" : "no";
  if (value.empty()) {
    debugLog(log_, 5,
             "Warning: QXOptions: Option \"%s\" has empty value. Ignoring new value and leaving at \"%s\".\n",
             entry->first.c_str(), kept);
  } else {
    debugLog(log_, 5,
             "Warning: QXOptions: Option \"%s\" has invalid value \"%s\".  Ignoring new value and leaving at "
             "\"%s\".\n",
             entry->first.c_str(), value.c_str(), kept);
  }
  return defaultValue;
}

int32_t QXOptions::getInt(std::string_view name, int32_t defaultValue, int32_t lowest,
                          int32_t highest) const {
  const auto entry = entries_.find(name);
  if (entry == entries_.end() || entry->second.empty()) return defaultValue;
  const std::string& value = entry->second;
  // Text without a leading number counts as 0 and is then clamped: "word" with limits 10 to 100
  // gives 10, not the default. The default itself is returned unclamped above.
  const int32_t number = leadingInt(value);
  if (number < lowest) {
    debugLog(log_, 5,
             "Warning: QXOptions: Option \"%s\" has value \"%s\" which is below valid range.  Setting new "
             "value to lower limit of \"%d\".\n",
             entry->first.c_str(), value.c_str(), lowest);
    return lowest;
  }
  if (number > highest) {
    debugLog(log_, 5,
             "Warning: QXOptions: Option \"%s\" has value \"%s\" which is above valid range.  Setting new "
             "value to upper limit of \"%d\".\n",
             entry->first.c_str(), value.c_str(), highest);
    return highest;
  }
  return number;
}

void QXOptions::reportIgnoredLines(const std::function<bool(std::string_view name)>& isKnown) {
  if (log_.verboseLevel() > 4) {
    for (const std::string& line : badLines_) {
      // The "=" may be all that is missing of a line that holds the web proxy's password.
      const size_t shown = startsWithNoCase(line, "proxy_") ? line.find_first_of(" \t:") : line.npos;
      // A line "Proxy_UserPwd me:secret" is cut at the blank and logged as "Proxy_UserPwd"; with
      // npos the line is logged whole.
      debugLog(log_, 5, "Warning: QXOptions: ignoring line with incorrect syntax: %s\n",
               line.substr(0, shown).c_str());
    }
    for (const auto& [name, value] : entries_) {
      if (!isKnown(name)) {
        debugLog(log_, 5, "Warning: QXOptions: ignoring unrecognized option: %s\n", name.c_str());
      }
    }
  }
  // Also done at a lower log level, so those lines can't be reported later. The entries stay, and
  // a second call checks their names again.
  badLines_.clear();
}

}  // namespace Quellex
