#include "engine/base/settings_text.h"

#include <utility>

#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

SettingsEntry entryOf(std::vector<std::string> lines, std::string_view joined) {
  SettingsEntry entry{.lines = std::move(lines)};
  const size_t equals = joined.find('=');
  if (equals != joined.npos) {
    entry.head = joined.substr(0, joined.find_first_not_of(" \t", equals + 1));
    joined.remove_prefix(equals + 1);
  }
  entry.value = trimmed(joined);
  return entry;
}

}  // namespace

std::string_view SettingsEntry::name() const {
  return trimmed(std::string_view(head).substr(0, head.find('=')));
}

std::vector<std::string_view> linesOf(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    lines.push_back(text.substr(0, text.find_first_of("\r\n")));
    text.remove_prefix(lines.back().size());
    text.remove_prefix(text.starts_with("\r\n") ? 2 : text.empty() ? 0 : 1);
  }
  return lines;
}

std::vector<SettingsEntry> settingsEntries(std::string_view text) {
  std::vector<SettingsEntry> entries;
  std::vector<std::string> lines;  // of the entry that is being read
  std::string joined;              // and its text
  const auto finish = [&] {
    entries.push_back(entryOf(std::exchange(lines, {}), std::exchange(joined, {})));
  };
  for (const std::string_view line : linesOf(withoutByteOrderMark(text))) {
    const bool isFirst = lines.empty();
    lines.emplace_back(line);
    const std::string_view content = trimmed(line);
    if (content.empty() || content.front() == '#') {
      if (isFirst) finish();
      continue;
    }
    // The first line keeps its indent, and a last one the blanks behind its "=".
    joined += isFirst ? line : content;
    if (content.ends_with('\\')) {
      joined.erase(joined.rfind('\\'));
    } else {
      finish();
    }
  }
  if (!lines.empty()) finish();
  return entries;
}

SettingsMap settingsOf(const std::vector<SettingsEntry>& entries) {
  SettingsMap settings;
  for (const SettingsEntry& entry : entries) {
    if (entry.isSetting()) settings.insert_or_assign(lowered(entry.name()), withoutQuotes(entry.value));
  }
  return settings;
}

SettingsMap settingsOfFile(const std::string& path) {
  return settingsOf(settingsEntries(readFile(path).value_or("")));
}

}  // namespace Quellex
