#include "gui/common/reg_op.h"

#include <unistd.h>

#include "apps/common/installation.h"
#include "engine/base/text.h"
#include "gui/common/numbers.h"
#include "gui/common/raised_error.h"
#include "gui/common/scan_time.h"

namespace Quellex {
namespace {

using platform::ExpandableText;
using platform::SettingTexts;
using std::holds_alternative;
using std::chrono::sys_seconds;

std::optional<std::string_view> variable(std::string_view name) {
  for (char** entry = environ; *entry != nullptr; ++entry) {
    const std::string_view line = *entry;
    const size_t equals = line.find('=');
    if (equals != line.npos && equalNoCase(line.substr(0, equals), name)) return line.substr(equals + 1);
  }
  return std::nullopt;
}

bool NamesEnvVariable(std::string_view text) { return ExpandEnvStrings(text) != text; }

std::string TrimAtNul(const std::string& text) { return text.c_str(); }

bool write(platform::SettingsKey& key, std::string_view name, const Variant& value) {
  if (const auto* number = std::get_if<int32_t>(&value)) {
    return key.writeNumber(name, static_cast<uint32_t>(*number));
  }
  if (const auto* texts = std::get_if<SettingTexts>(&value)) return key.writeTexts(name, *texts);
  const std::string text = textOf(value);
  return NamesEnvVariable(text) ? key.writeExpandableText(name, text) : key.writeText(name, text);
}

}  // namespace

std::string ExpandEnvStrings(std::string_view text) {
  std::string result;
  for (size_t start = 0; (start = text.find('%')) != text.npos;) {
    const size_t end = text.find('%', start + 1);
    if (end == text.npos) break;
    const auto value = variable(text.substr(start + 1, end - start - 1));
    result.append(text.substr(0, value ? start : end)).append(value.value_or(""));
    text.remove_prefix(value ? end + 1 : end);
  }
  return result.append(text);
}

std::string textOf(const Variant& value) {
  if (holds_alternative<SettingTexts>(value)) throw RaisedError::typeMismatch();
  if (const auto* number = std::get_if<int32_t>(&value)) return intToString(*number);
  if (const auto* real = std::get_if<double>(&value)) return formatDouble("%.15G", *real);
  if (const auto* truth = std::get_if<bool>(&value)) return *truth ? "True" : "False";
  if (const auto* time = std::get_if<sys_seconds>(&value))
    return dateTimeText(time->time_since_epoch().count());
  return isEmpty(value) ? "" : std::get<std::string>(value);
}

int32_t numberOf(const Variant& value) {
  if (const auto* number = std::get_if<int32_t>(&value)) return *number;
  if (const auto* truth = std::get_if<bool>(&value)) return *truth ? -1 : 0;
  const auto number = isEmpty(value) ? 0 : wholeNumber(textOf(value));
  if (!number) throw RaisedError::typeMismatch();
  return *number;
}

RegOp RegOp::product() { return {Root::HKEY_LOCAL_MACHINE, kProductKey.substr(kProductKey.find('\\') + 1)}; }

void RegOp::key(std::string_view path) {
  if (!path.empty()) path_ = path;
}

void RegOp::Options(int32_t bits) {
  if (bits >= 0 && bits <= 15) options_ = bits;
}

void RegOp::ShowError(const std::string& text) const {
  if (user_ != nullptr && (options_ & showErrors))
    user_->tell({text, "Registry Error", Notice::Kind::warning});
}

std::string RegOp::fullPath() const {
  return (root_ == Root::HKEY_LOCAL_MACHINE ? "HKLM\\" : "HKCU\\") +
         path_.substr(0, path_.find_last_not_of('\\') + 1);
}

std::optional<platform::SettingsKey> RegOp::OpenKey() const {
  platform::SettingsKey key(fullPath());
  if (key.create()) return key;
  ShowError(path_.empty() ? "No Key name specified!" : "Could not open Registry Key!");
  return std::nullopt;
}

Variant RegOp::variantOf(const std::optional<platform::SettingValue>& stored) const {
  if (!stored) return {};
  if (const auto* number = std::get_if<uint32_t>(&*stored)) return static_cast<int32_t>(*number);
  if (const auto* text = std::get_if<std::string>(&*stored)) return TrimAtNul(*text);
  if (const auto* text = std::get_if<ExpandableText>(&*stored)) {
    return TrimAtNul(options_ & expandTexts ? ExpandEnvStrings(text->text) : text->text);
  }
  const auto* texts = std::get_if<SettingTexts>(&*stored);
  if (texts == nullptr) return "(unsupported data format)";
  if (options_ & textsAsArray) return *texts;
  std::string joined;
  joinStrings(joined, *texts, std::string_view("\0", 1));
  return joined;
}

Variant RegOp::Value(std::string_view name) const {
  const auto key = OpenKey();
  return key ? variantOf(key->read(name)) : Variant();
}

bool RegOp::Value(std::string_view name, Variant value) {
  auto key = isEmpty(value) ? std::nullopt : OpenKey();
  if (!key) return false;
  if (const auto old = key->read(name)) {
    if (holds_alternative<platform::SettingBytes>(*old)) {
      ShowError("Existing value has unsupported data type and will not be overwritten");
      return false;
    }
    if (holds_alternative<uint32_t>(*old)) {
      value = numberOf(value);
    } else if (!holds_alternative<SettingTexts>(*old)) {
      value = textOf(value);
    }
  }
  if (name.empty() || ((options_ & numbersAsText) && holds_alternative<int32_t>(value)))
    value = textOf(value);
  return write(*key, name, value);
}

bool RegOp::DeleteValue(std::string_view name) {
  auto key = OpenKey();
  return key && key->remove(name);
}

bool RegOp::DeleteKey() {
  if (path_.empty()) ShowError("No Key name specified!");
  const size_t parentEnd = path_.rfind('\\');
  if (parentEnd == path_.npos || parentEnd + 1 == path_.size()) return false;
  platform::SettingsKey key(fullPath());
  path_.erase(parentEnd);
  return OpenKey() && key.removeKey();
}

std::vector<std::pair<std::string, Variant>> RegOp::AllValues() const {
  std::vector<std::pair<std::string, Variant>> values;
  if (const auto key = OpenKey()) {
    for (const std::string& name : key->names()) values.emplace_back(name, variantOf(key->read(name)));
  }
  return values;
}

std::vector<std::string> RegOp::AllKeys() const {
  const auto key = OpenKey();
  return key ? key->subkeys() : std::vector<std::string>();
}

}  // namespace Quellex
