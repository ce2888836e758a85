#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace Quellex {

// The value of a macro by its letter in lower case; nothing for a letter that has none.
using SpfMacroValues = std::function<std::optional<std::string>(char letter)>;

// The text with its macros such as "%{d2}" filled in. Nothing when one is malformed, or when it grows far
// beyond what a name may be.
std::optional<std::string> spf_expand_macros(std::string_view text, const SpfMacroValues& values);

}  // namespace Quellex
