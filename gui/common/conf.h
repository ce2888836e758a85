#pragma once

#include <string>
#include <string_view>

#include "apps/common/sender_lists.h"
#include "gui/common/sorted_list.h"

namespace Quellex {

// A settings file in memory, as engine/base/settings_text.h reads it. Keys are found without regard to case.
//
// Writing replaces the file in one step, or creates it. Comments, the order, the kind of line end and
// the text of a line up to its value stay; lines that are neither a setting nor a comment go. Once the
// file holds a password only its owner may read it.
//
// What can't be read or written raises a RaisedError that names the file, which is then unchanged. So
// does a value that no line can hold: one with a line end in it, or with "\" at its end.
class Conf {
 public:
  void ConfigFile(std::string path) { path_ = std::move(path); }
  const std::string& ConfigFile() const { return path_; }

  // Takes the file's settings in place of those held. A missing file changes nothing.
  void Load();
  // Whether the file was written since Load() or Save(), by WriteValue() or by anybody else.
  bool changedOnDisk() const { return file_stamp(path_) != stamp_; }

  bool Exists(std::string_view key) const { return values_.Exists(key); }
  // Empty when the key is absent.
  std::string GetValue(std::string_view key) const { return values_.Item(key); }
  // In memory only.
  void SetValue(std::string_view key, std::string_view value);

  // Gives each line the value held for its key. Keys that the file lacks are added in alphabetical
  // order, unless their value is empty.
  void Save();
  // Writes one key into the file at once, also with an empty value. What is held stays as it is.
  void WriteValue(std::string_view key, std::string_view value);

 private:
  std::string path_;
  SortedList<std::string> values_{KeyOrder::text};
  FileStamp stamp_;
};

}  // namespace Quellex
