#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Quellex {

// Removes all double quotes at both ends.
void trim_quotes(std::string& text);

// At least two lower-case hexadecimal digits.
std::string hex_string(int32_t value);

// Replaces each occurrence in the text as it was; an empty `from` changes nothing.
void replace_all(std::string& text, std::string_view from, std::string_view to);

}  // namespace Quellex
