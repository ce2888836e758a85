#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace Quellex {

// A stored text as UTF-8. Nothing when the file is missing; any other failure raises a RaisedError.
std::optional<std::string> readTextFile(const std::string& path);

// Replaces the file in one step, also one that a link leads to, or raises a RaisedError. A secret is for the
// owner's eyes only.
void writeTextFile(const std::string& path, std::string_view text, bool secret = false);

}  // namespace Quellex
