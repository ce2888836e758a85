/*
 * Keeps settings in memory and writes them back without disturbing the rest of the file. Load()
 * fills the values from the file. Save() and WriteValue() read the file afresh, edit its entries
 * through SettingsText and write the whole text back, so what others wrote meanwhile to other keys
 * survives. The stamp of the file tells whether it still matches what was loaded or saved.
 */
#include "gui/common/conf.h"

#include <algorithm>
#include <functional>

#include "engine/base/settings_text.h"
#include "engine/base/text.h"
#include "gui/common/text_file.h"

namespace Quellex {
namespace {

bool isRemark(std::string_view line) { return isBlank(line) || trimmed(line).starts_with('#'); }

void checkValue(std::string_view key, std::string_view value) {
  // Trailing blanks don't hide a "\", since values are trimmed before they are stored.
  if (value.find_first_of("\r\n") == value.npos && !trimmed(value).ends_with('\\')) return;
  throw RaisedError(EINVAL,
                    "The value of " + std::string(key) + " can't hold a line end or end with \"\\\".");
}

// A settings file as a list of entries, each with its original lines. Only entries that are
// rewritten lose their wording.
class SettingsText {
 public:
  explicit SettingsText(std::string_view text) : entries_(settingsEntries(text)) {
    const size_t firstEnd = text.find_first_of("\r\n");
    // The first line end decides for the whole file. In "\r\n" the "\r" is found first, so that
    // kind stays, as it does for a file without any line end.
    if (firstEnd != text.npos && text[firstEnd] == '\n') lineEnd_ = "\n";
    std::erase_if(entries_,
                  [](const SettingsEntry& entry) { return !entry.isSetting() && !entry.isRemark(); });
    // A "\" at the end of the file would swallow the next line that is added.
    if (!entries_.empty() && isUnfinished(entries_.back())) rewrite(entries_.back());
  }

  // Changes every line of the key, unless the last one, which counts, has the value. False when there is
  // none.
  bool set(std::string_view key, std::string_view value) {
    const auto isOfKey = [key](const SettingsEntry& entry) {
      return entry.isSetting() && equalNoCase(entry.name(), key);
    };
    const auto last = std::find_if(entries_.rbegin(), entries_.rend(), isOfKey);
    if (last == entries_.rend()) return false;
    // Quotes don't count as a difference, so a line with "a" in quotes stays as it is when the
    // value is a.
    if (withoutQuotes(last->value) == value) return true;
    for (SettingsEntry& entry : entries_) {
      if (!isOfKey(entry)) continue;
      entry.value = value;
      // Keeps the spacing of "key =", which would otherwise become "key =value".
      if (entry.head.ends_with(" =")) entry.head += ' ';
      rewrite(entry);
    }
    return true;
  }

  void add(std::string_view key, std::string_view value) {
    rewrite(entries_.emplace_back(
        SettingsEntry{.lines = {}, .head = std::string(key) + "=", .value = std::string(value)}));
  }

  void write(const std::string& path) const {
    std::string text;
    for (const SettingsEntry& entry : entries_) {
      for (const std::string& line : entry.lines) text.append(isBlank(line) ? "" : line).append(lineEnd_);
    }
    writeTextFile(path, text, std::ranges::any_of(entries_, holdsPassword));
  }

 private:
  static bool isUnfinished(const SettingsEntry& entry) {
    // An entry of comments alone has no such line; isSetting() is asked first so that the end is
    // not dereferenced.
    const auto last = std::find_if_not(entry.lines.rbegin(), entry.lines.rend(), isRemark);
    return entry.isSetting() && trimmed(*last).ends_with('\\');
  }

  // Makes one line of it. Comments between its old lines follow.
  static void rewrite(SettingsEntry& entry) {
    // A setting continued over two lines with a comment between them becomes one line, followed by
    // that comment.
    std::erase_if(entry.lines, std::not_fn(isRemark));
    entry.lines.insert(entry.lines.begin(), entry.head + entry.value);
  }

  static bool holdsPassword(const SettingsEntry& entry) {
    // A proxy address may carry its login before an "@", as in user:password@host.
    if (equalNoCase(entry.name(), "proxy_host")) return entry.value.find('@') != std::string::npos;
    const bool mayHold =
        equalNoCase(entry.name(), "proxy_userpwd") || equalNoCase(entry.name(), "proxy_password");
    return mayHold && !entry.value.empty();
  }

  std::vector<SettingsEntry> entries_;
  std::string_view lineEnd_ = "\r\n";
};

}  // namespace

void Conf::Load() {
  // Taken before reading, so that a write in between makes changedOnDisk() true rather than going
  // unnoticed.
  const FileStamp stamp = file_stamp(path_);
  const auto text = readTextFile(path_);
  stamp_ = stamp;
  if (!text) return;
  values_.Clear();
  for (const SettingsEntry& entry : settingsEntries(*text)) {
    if (!entry.isSetting()) continue;
    // A repeated key is added once, and each further line overwrites its value, so the last one
    // counts.
    if (!Exists(entry.name())) values_.Add(std::string(entry.name()));
    values_.SetItem(entry.name(), std::string(withoutQuotes(entry.value)));
  }
}

void Conf::SetValue(std::string_view key, std::string_view value) {
  // Checked first, so that a refused value leaves no new key behind.
  checkValue(key, value);
  if (!Exists(key)) values_.Add(std::string(key));
  values_.SetItem(key, std::string(trimmed(value)));
}

void Conf::Save() {
  if (values_.Count() == 0) return;
  // Must be asked before write(), which changes the file itself.
  const bool current = !changedOnDisk();
  SettingsText file(readTextFile(path_).value_or(""));
  for (const auto& [key, value] : values_) {
    if (!file.set(key.text, value) && !value.empty()) file.add(key.text, value);
  }
  file.write(path_);
  // Else the file may hold keys that are not held here.
  if (current) stamp_ = file_stamp(path_);
}

void Conf::WriteValue(std::string_view key, std::string_view value) {
  checkValue(key, value);
  // The stamp is left alone here, so changedOnDisk() reports this write as well.
  SettingsText file(readTextFile(path_).value_or(""));
  if (!file.set(key, trimmed(value))) file.add(key, trimmed(value));
  file.write(path_);
}

}  // namespace Quellex
