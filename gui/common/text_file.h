#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// A stored text as UTF-8. Nothing when the file is missing; any other failure raises a RaisedError.
std::optional<std::string> readTextFile(const std::string& path);

// Replaces the file in one step, or raises a RaisedError. A secret is for the owner's eyes only.
void writeTextFile(const std::string& path, std::string_view text, bool secret = false);

// Lines end with CR LF, with CR or with LF; the last needs no end.
std::vector<std::string_view> linesOf(std::string_view text);

}  // namespace Quellex
