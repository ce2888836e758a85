// Character references: "&amp;", "&#65;", "&#x41;".
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/kit/character_set.h"

namespace Quellex {

inline constexpr CharacterSet kHtmlBlank(" \t\r\n");

struct html_reference {
  static constexpr size_t LONGEST = 33;  // of those with a name

  size_t length = 0;       // 0: the "&" starts none
  char32_t character = 0;  // 0: unknown
  char32_t second = 0;     // of the few that stand for two
};

enum class HtmlReading {
  STRICT,          // the names of HTML 4.01, and a semicolon always
  BROWSERS,        // the names of today; numbers and some old names need none
  BROWSERS_VALUE,  // the same in the value of an attribute: "?a=1&copy=2" holds no reference
};

// The text starts with "&".
html_reference html_read_reference(std::string_view text, HtmlReading reading);

// The value of an attribute as it is meant, its references resolved: trimmed and without line breaks, or
// else, as browsers have it, with all its blanks.
void html_read_value(std::string_view value, HtmlReading reading, std::string& output);

}  // namespace Quellex
