#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "gui/common/messenger.h"
#include "platform/settings_store.h"

namespace Quellex {

// What a value of the settings store is to the window programs: nothing, a whole number, a text or several.
// The last three kinds are only written, and come back as their texts.
using Variant = std::variant<std::monostate, int32_t, std::string, std::vector<std::string>, double, bool,
                             std::chrono::sys_seconds>;

// Nothing gives "" and 0, true gives "True" and -1, and a fraction is rounded as by wholeNumber(). What
// can't be converted raises a type mismatch.
std::string textOf(const Variant& value);
int32_t numberOf(const Variant& value);
inline bool isEmpty(const Variant& value) { return std::holds_alternative<std::monostate>(value); }

// One key of the settings store. Every use creates a missing key, also a read. Reads see what other
// programs wrote at once. A key that can't be had reads as empty.
class RegOp {
 public:
  enum class Root { HKEY_CURRENT_USER, HKEY_LOCAL_MACHINE };
  enum Option {
    numbersAsText = 1,  // a number is written as a text
    textsAsArray = 2,   // several texts are read as such, not as one with zero bytes between them
    expandTexts = 4,    // "%HOME%" in an expandable text is read as the variable's value
    showErrors = 8,     // the user is told of failures
  };

  explicit RegOp(Messenger* user = nullptr) : user_(user) {}
  RegOp(Root root, std::string_view path, Messenger* user = nullptr)
      : user_(user), root_(root), path_(path) {}
  // The key that the programs of this system share.
  static RegOp product();

  void root(Root root) { root_ = root; }
  // An empty path is ignored.
  void key(std::string_view path);
  // A sum of options; any other number is ignored.
  void Options(int32_t bits);

  Variant Value(std::string_view name) const;
  // A value that is there keeps its type: where the new one can't take it, a type mismatch is raised.
  // False when nothing was written.
  bool Value(std::string_view name, Variant value);
  bool DeleteValue(std::string_view name);
  // Removes the key with all below it, and then stands for its parent.
  bool DeleteKey();

  std::vector<std::pair<std::string, Variant>> AllValues() const;
  std::vector<std::string> AllKeys() const;
  int32_t ValueCount() const { return static_cast<int32_t>(AllValues().size()); }
  int32_t KeyCount() const { return static_cast<int32_t>(AllKeys().size()); }

 private:
  std::string fullPath() const;
  std::optional<platform::SettingsKey> OpenKey() const;
  Variant variantOf(const std::optional<platform::SettingValue>& stored) const;
  void ShowError(const std::string& text) const;

  Messenger* user_;
  Root root_ = Root::HKEY_CURRENT_USER;
  std::string path_;
  int32_t options_ = 0;
};

// Puts the variable's value in the place of each "%NAME%" that names one, without regard to case.
std::string ExpandEnvStrings(std::string_view text);

}  // namespace Quellex
