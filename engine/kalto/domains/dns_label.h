// Any bytes as text that can stand in a host name: letters, digits and "-" stay, other bytes become "_" and
// two hexadecimal digits, and dots keep the labels short.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace Quellex {

// Appends the text, with a dot wherever a label would get longer than 60 characters.
void dns_label_append(std::string& name, std::string_view text);

// The dots of the name, and one at the very start of the data, stay dots. Nothing when there is a zero byte.
std::optional<std::string> dns_label_escape(std::string_view name, std::string_view data);
// Escapes capitals too, for DNS doesn't keep them.
std::optional<std::string> dns_label_escape_lc(std::string_view name, std::string_view data);

// The first escaped byte 1 or 2 is the `type`, else 0: it marks where the data begins, and behind it dots are
// dropped. Nothing for a zero byte or a broken escape.
std::optional<std::string> dns_label_unescape(std::string_view text, int& type);

}  // namespace Quellex
