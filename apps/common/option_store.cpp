#include "apps/common/option_store.h"

#include "engine/base/files.h"
#include "engine/base/settings_text.h"
#include "engine/base/text.h"

namespace Quellex {

int OptionStore::parse(std::span<const std::string> arguments) {
  options_.clear();
  std::vector<std::string>* current = nullptr;  // values of the option that was named last
  for (size_t i = 1; i < arguments.size(); ++i) {
    if (!is_option(arguments[i])) {
      if (current != nullptr) current->push_back(arguments[i]);
      continue;
    }
    const auto [entry, isNew] = options_.try_emplace(arguments[i]);
    current = &entry->second;
    // The option takes the value behind it. A repeated option drops that one but not the next.
    const bool hasValue = i + 1 < arguments.size() && !is_option(arguments[i + 1]);
    if (!hasValue) continue;
    ++i;
    if (isNew && !arguments[i].empty()) current->push_back(arguments[i]);
  }
  return static_cast<int>(options_.size());
}

bool OptionStore::read(const std::string& path) {
  const auto text = readFile(path);
  if (!text) return false;

  options_.clear();
  for (const auto& [key, value] : settingsOf(settingsEntries(*text))) {
    std::vector<std::string>& values = options_["--" + key];
    const bool hasCase = key == "dbg_logfile" || key.starts_with("proxy_");
    if (!value.empty()) values.push_back(hasCase ? value : lowered(value));
  }
  return true;
}

bool OptionStore::is_option(std::string_view text) {
  return text.size() >= 2 && text[0] == '-' && !isDigit(text[1]);
}

const std::string* OptionStore::get_value(std::string_view name, size_t index) const {
  const auto entry = options_.find(name);
  return entry != options_.end() && index < entry->second.size() ? &entry->second[index] : nullptr;
}

std::string OptionStore::get_string(std::string_view name, size_t index,
                                    std::string_view defaultValue) const {
  const std::string* value = get_value(name, index);
  return value != nullptr ? *value : std::string(defaultValue);
}

bool OptionStore::get_bool(std::string_view name, size_t index, bool defaultValue) const {
  const std::string* value = get_value(name, index);
  return value != nullptr ? yesOrNo(*value).value_or(defaultValue) : defaultValue;
}

int32_t OptionStore::get_int(std::string_view name, size_t index, int32_t defaultValue) const {
  const std::string* value = get_value(name, index);
  return value != nullptr ? leadingNumber(*value).value_or(defaultValue) : defaultValue;
}

}  // namespace Quellex
