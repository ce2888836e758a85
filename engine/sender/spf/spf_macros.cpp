/*
 * Fills in the macros of an SPF text in one pass from left to right. spf_expand_macros copies
 * plain text and the two-character escapes itself. What stands between "%{" and "}" goes to
 * spf_macro_letter, which asks the caller's function for the value and spf_macro_transform for its
 * reshaping. A failure in a helper fails the whole text.
 */
#include "engine/sender/spf/spf_macros.h"

#include <algorithm>
#include <vector>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t kLongestExpansion = 1024;

// "2r-" of "%{l2r-}": parts the value at each "-", turns them around, keeps the last two and joins them with
// dots. Nothing when it is malformed.
std::optional<std::string> spf_macro_transform(std::string_view transformers, std::string_view value) {
  const size_t digits = std::min(transformers.find_first_not_of("0123456789"), transformers.size());
  const int32_t keep = digits > 0 ? leadingInt(transformers) : INT32_MAX;
  transformers.remove_prefix(digits);
  const bool reverse = startsWithNoCase(transformers, "r");
  transformers.remove_prefix(reverse);
  // Digits must come before the "r": in "dr2" the 2 is left over here, which makes it malformed.
  if (keep == 0 || transformers.find_first_not_of(".-+,/_=") != transformers.npos) return {};

  std::vector<std::string> parts = splitString(value, transformers.empty() ? "." : transformers);
  if (reverse) std::ranges::reverse(parts);
  // Parts go from the front after the turn, so "a.b.example.org" with "3r" gives "example.b.a".
  parts.erase(parts.begin(), parts.end() - std::min<ptrdiff_t>(keep, std::ssize(parts)));
  std::string result;
  joinStrings(result, parts, ".");
  return result;
}

std::optional<std::string> spf_macro_letter(std::string_view macro, const SpfMacroValues& values) {
  const char letter = lowerCase(macro.front());
  if (letter == 'x' && !startsWithNoCase(macro, "xr")) return "";
  // A letter without a value stands for itself: "%{q}" gives "q".
  std::string value = values(letter).value_or(std::string(macro));
  return macro.size() == 1 ? value : spf_macro_transform(macro.substr(1), value);
}

}  // namespace

std::optional<std::string> spf_expand_macros(std::string_view text, const SpfMacroValues& values) {
  std::string result;
  for (size_t percent; (percent = text.find('%')) != text.npos;) {
    result += text.substr(0, percent);
    text.remove_prefix(percent + 1);
    // Stays 0 for a two-character escape, so that one character is removed below; otherwise it is
    // the place of "}".
    size_t last = 0;
    if (text.starts_with('%')) {
      result += '%';
    } else if (text.starts_with('_')) {
      result += ' ';
    } else if (text.starts_with('-')) {
      result += "%20";
    } else {
      last = text.find('}');
      // Empty braces are refused here because spf_macro_letter reads the first character unasked.
      if (!text.starts_with('{') || last == text.npos || last == 1) return {};
      const auto value = spf_macro_letter(text.substr(1, last - 1), values);
      if (!value) return {};
      result += *value;
    }
    if (result.size() > kLongestExpansion) return {};
    text.remove_prefix(last + 1);
  }
  return result += text;
}

}  // namespace Quellex
