// Character references: "&amp;", "&#65;", "&#x41;".
#pragma once

#include <cstddef>
#include <string_view>

#include "engine/kit/character_set.h"

namespace Quellex {

inline constexpr CharacterSet kHtmlBlank(" \t\r\n");

struct html_reference {
  static constexpr size_t LONGEST = 32;

  size_t length = 0;       // 0: the "&" starts none
  char32_t character = 0;  // 0: unknown
};

// The text starts with "&". loose: as browsers do, take numbers without a semicolon too.
html_reference html_read_reference(std::string_view text, bool loose);

// The value of an attribute as it is meant: trimmed, without line breaks, its references resolved.
// Returns its length, which is never more than what is written.
size_t html_clean_value(std::string_view value, bool loose, char* output);

}  // namespace Quellex
