#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/file.h"

namespace Quellex::platform {

using SettingBytes = std::vector<uint8_t>;
using SettingTexts = std::vector<std::string>;  // none with a zero byte
// A text in which a reader may put the environment's values in the place of "%NAME%".
struct ExpandableText {
  std::string text;
  bool operator==(const ExpandableText&) const = default;
};
using SettingValue = std::variant<std::string, uint32_t, SettingBytes, ExpandableText, SettingTexts>;

// One key of the settings that the programs share, such as
// `HKLM\Software\Tolvane Plenar Desktop Client`. Keys begin with `HKLM\`, `HKCU\` or
// another root; one backslash stands between their parts. Names are found without regard to the case
// of ASCII letters. A value keeps the case it was last written in, a key the one it was created in.
//
// A value is replaced whole: every process reads the old one or the new one, the new
// one as soon as the write returned. Reads take no lock. Any thread and process may use
// the same key at once; one that is killed while writing leaves the old value.
class SettingsKey {
 public:
  // Nothing is created before the first write. $QUELLEX_HOME is looked at here.
  explicit SettingsKey(std::string_view path);

  // False for a path that names no key; reads then find nothing and writes fail.
  bool valid() const { return !folder_.empty(); }

  // A key is there from its creation or first write, also without values.
  bool exists() const;
  // With the keys above it. True when it is there afterwards.
  bool create();
  // With all values and keys below it. False when it was not there or something of it stays.
  bool removeKey();
  // The names of the keys right below it, sorted without regard to case.
  std::vector<std::string> subkeys() const;

  // Nothing when the value is missing or, for the typed ones, of another type.
  std::optional<SettingValue> read(std::string_view name) const;
  std::optional<std::string> readText(std::string_view name) const;
  std::optional<uint32_t> readNumber(std::string_view name) const;

  // False, with the old value in place, when the value could not be stored; errno tells why.
  bool writeText(std::string_view name, std::string_view text);
  bool writeNumber(std::string_view name, uint32_t number);
  bool writeBytes(std::string_view name, const SettingBytes& bytes);
  bool writeExpandableText(std::string_view name, std::string_view text);
  bool writeTexts(std::string_view name, const SettingTexts& texts);

  // Adds to a number, wrapping at 32 bits, and gives the sum. No addition or write of
  // another process gets lost in between. A value that is missing or no number counts as 0.
  std::optional<uint32_t> addToNumber(std::string_view name, uint32_t amount);

  // False when there was no such value.
  bool remove(std::string_view name);

  // The names of all values, sorted without regard to case.
  std::vector<std::string> names() const;

 private:
  FileLock lockForWriting();
  bool write(std::string_view name, std::string_view type, std::string_view data);
  bool replace(std::string_view name, std::string_view type, std::string_view data);
  std::string fileOf(std::string_view name) const;

  std::string path_;
  std::string folder_;
};

}  // namespace Quellex::platform
