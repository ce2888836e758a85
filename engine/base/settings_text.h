#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

// The text of quellex.conf. The engine, the programs and the windows all read it here.
//
// A setting is a line "name = value". A "\" at its end joins it with the next line that is neither blank nor
// a comment, which begins with "#". Lines end with LF, CR LF or CR, and a byte order mark may come first.
namespace Quellex {

// A setting with all the lines that it takes up, or one other line.
struct SettingsEntry {
  std::vector<std::string> lines;  // as they stand in the text
  std::string head = {};           // a setting's text up to its value
  std::string value = {};          // as written, maybe in quotes; else the text of the line

  bool isSetting() const { return !head.empty(); }
  bool isRemark() const { return !isSetting() && value.empty(); }  // a comment or blank
  std::string_view name() const;
};

// Without their ends. The last line needs none.
std::vector<std::string_view> linesOf(std::string_view text);

std::vector<SettingsEntry> settingsEntries(std::string_view text);

// Names, in lower case, with their values, which may have stood in quotes. Of several lines for one name the
// last counts.
using SettingsMap = std::map<std::string, std::string, std::less<>>;
SettingsMap settingsOf(const std::vector<SettingsEntry>& entries);
// Those of a file; none when it can't be read.
SettingsMap settingsOfFile(const std::string& path);

}  // namespace Quellex
