#include "gui/common/conf.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "engine/base/text.h"
#include "gui/common/text_file.h"

namespace Quellex {
namespace {

// A setting with all the lines that a closing "\" joins to it, or a comment, or a blank line.
struct Entry {
  bool isSetting() const { return !head.empty(); }
  std::string_view key() const { return trimmed(std::string_view(head).substr(0, head.find('='))); }

  std::vector<std::string> lines;  // as they stand in the file
  std::string head = {};           // a setting's text up to its value
  std::string value = {};
};

bool isRemark(std::string_view line) { return isBlank(line) || trimmed(line).starts_with('#'); }

void checkValue(std::string_view key, std::string_view value) {
  if (value.find_first_of("\r\n") == value.npos && !trimmed(value).ends_with('\\')) return;
  throw RaisedError(EINVAL,
                    "The value of " + std::string(key) + " can't hold a line end or end with \"\\\".");
}

class SettingsText {
 public:
  explicit SettingsText(std::string_view text) {
    const size_t firstEnd = text.find_first_of("\r\n");
    if (firstEnd != text.npos && text[firstEnd] == '\n') lineEnd_ = "\n";

    Entry entry;
    std::string joined;
    for (const std::string_view line : linesOf(text)) {
      entry.lines.emplace_back(isBlank(line) ? "" : line);
      if (isRemark(line)) {
        if (entry.lines.size() == 1) entries_.push_back(std::exchange(entry, {}));
        continue;
      }
      // The first line keeps its indent, and a last one the blanks behind its "=".
      joined += entry.lines.size() == 1 ? line : trimmed(line);
      if (trimmed(line).ends_with('\\')) {
        joined.erase(joined.rfind('\\'));
      } else {
        addSetting(std::exchange(entry, {}), std::exchange(joined, {}));
      }
    }
    // A "\" at the end of the file would swallow the next line that is added.
    if (addSetting(std::move(entry), joined)) rewrite(entries_.back());
  }

  const std::vector<Entry>& entries() const { return entries_; }

  // Changes every line of the key; false when there is none.
  bool set(std::string_view key, std::string_view value) {
    bool found = false;
    for (Entry& entry : entries_) {
      if (!entry.isSetting() || !equalNoCase(entry.key(), key)) continue;
      found = true;
      if (withoutQuotes(entry.value) == value) continue;
      entry.value = value;
      if (entry.head.ends_with(" =")) entry.head += ' ';
      rewrite(entry);
    }
    return found;
  }

  void add(std::string_view key, std::string_view value) {
    rewrite(entries_.emplace_back(
        Entry{.lines = {}, .head = std::string(key) + "=", .value = std::string(value)}));
  }

  void write(const std::string& path) const {
    std::string text;
    for (const Entry& entry : entries_) {
      for (const std::string& line : entry.lines) text.append(line).append(lineEnd_);
    }
    writeTextFile(path, text, std::ranges::any_of(entries_, holdsPassword));
  }

 private:
  bool addSetting(Entry entry, std::string_view line) {
    const size_t equals = line.find('=');
    if (equals == line.npos) return false;
    entry.head = line.substr(0, line.find_first_not_of(" \t", equals + 1));
    entry.value = trimmed(line.substr(equals + 1));
    entries_.push_back(std::move(entry));
    return true;
  }

  // Makes one line of it. Comments between its old lines follow.
  static void rewrite(Entry& entry) {
    std::erase_if(entry.lines, std::not_fn(isRemark));
    entry.lines.insert(entry.lines.begin(), entry.head + entry.value);
  }

  static bool holdsPassword(const Entry& entry) {
    const bool mayHold =
        equalNoCase(entry.key(), "proxy_userpwd") || equalNoCase(entry.key(), "proxy_password");
    return mayHold && !entry.value.empty();
  }

  std::vector<Entry> entries_;
  std::string_view lineEnd_ = "\r\n";
};

}  // namespace

void Conf::Load() {
  const FileStamp stamp = file_stamp(path_);
  const auto text = readTextFile(path_);
  stamp_ = stamp;
  if (!text) return;
  values_.Clear();
  const SettingsText file(*text);
  for (const Entry& entry : file.entries()) {
    if (!entry.isSetting() || Exists(entry.key())) continue;
    values_.Add(std::string(entry.key()), std::string(withoutQuotes(entry.value)));
  }
}

void Conf::SetValue(std::string_view key, std::string_view value) {
  checkValue(key, value);
  if (!Exists(key)) values_.Add(std::string(key));
  values_.SetItem(key, std::string(trimmed(value)));
}

void Conf::Save() {
  if (values_.Count() == 0) return;
  const bool current = !changedOnDisk();
  SettingsText file(readTextFile(path_).value_or(""));
  for (const auto& [key, value] : values_) {
    if (!file.set(key, value) && !value.empty()) file.add(key, value);
  }
  file.write(path_);
  // Else the file may hold keys that are not held here.
  if (current) stamp_ = file_stamp(path_);
}

void Conf::WriteValue(std::string_view key, std::string_view value) {
  checkValue(key, value);
  SettingsText file(readTextFile(path_).value_or(""));
  if (!file.set(key, trimmed(value))) file.add(key, trimmed(value));
  file.write(path_);
}

}  // namespace Quellex
