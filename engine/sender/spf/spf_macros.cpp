#include "engine/sender/spf/spf_macros.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t kLongestExpansion = 1024;

std::string reversed(std::string_view value, char delimiter) {
  const auto parts = splitViews(value, {&delimiter, 1});
  std::string result;
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) (result += *part) += '.';
  result.pop_back();
  return result;
}

// What stands behind the last `count` delimiters, or behind as many as there are.
std::string lastParts(const std::string& value, char delimiter, size_t count) {
  size_t start = 0;
  for (size_t at = value.size(); at-- > 0 && count > 0;) {
    if (value[at] != delimiter) continue;
    start = delimiter == '.' ? at + 1 : at;
    --count;
  }
  return value.substr(start);
}

std::string spf_macro_transform(std::string_view macro, std::string value) {
  uint8_t keep = 0;
  char delimiter = '.';
  bool reverse = false;
  for (size_t i = 0; i < macro.size(); ++i) {
    const char c = macro[i];
    if (isDigit(c)) keep = static_cast<uint8_t>((i > 0 && isDigit(macro[i - 1]) ? keep * 10 : 0) + c - '0');
    if (std::string_view("+,-./_|").find(c) != std::string_view::npos) delimiter = c;
    reverse |= lowerCase(c) == 'r';
  }
  if (reverse) value = reversed(value, delimiter);
  if (keep > 0) return lastParts(value, delimiter, keep);
  return reverse ? value : std::string();
}

std::string spf_macro_letter(std::string_view macro, const SpfMacroValues& values) {
  const char letter = lowerCase(macro.front());
  if (letter == 'x' && !startsWithNoCase(macro, "xr")) return {};
  std::string value = values(letter).value_or(std::string(macro));
  return macro.size() == 1 ? value : spf_macro_transform(macro, std::move(value));
}

}  // namespace

std::optional<std::string> spf_expand_macros(std::string_view text, const SpfMacroValues& values) {
  std::string result;
  for (size_t percent; (percent = text.find('%')) != text.npos;) {
    result += text.substr(0, percent);
    text.remove_prefix(percent + 1);
    size_t last = 0;
    if (text.starts_with('%')) {
      result += '%';
    } else if (text.starts_with('_')) {
      result += ' ';
    } else if (text.starts_with('-')) {
      result += "%20";
    } else {
      last = text.find('}');
      if (!text.starts_with('{') || last == text.npos || last == 1) return {};
      result += spf_macro_letter(text.substr(1, last - 1), values);
    }
    if (result.size() > kLongestExpansion) return {};
    text.remove_prefix(last + 1);
  }
  return result += text;
}

}  // namespace Quellex
