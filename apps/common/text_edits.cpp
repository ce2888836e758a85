/*
 * Edits strings in place and writes numbers in hexadecimal.
 */
#include "apps/common/text_edits.h"

#include "engine/base/text.h"

namespace Quellex {

void trim_quotes(std::string& text) {
  // For a text of quotes alone npos + 1 is 0, so everything goes.
  text.erase(text.find_last_not_of('"') + 1);
  text.erase(0, text.find_first_not_of('"'));
}

std::string hex_string(int32_t value) { return formatString("%02x", static_cast<unsigned>(value)); }

void replace_all(std::string& text, std::string_view from, std::string_view to) {
  if (from.empty()) return;
  // Goes on behind the inserted text; otherwise "a" to "aa" would never end.
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
    text.replace(at, from.size(), to);
  }
}

}  // namespace Quellex
