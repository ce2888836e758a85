#include "engine/zendo/html/html_reference.h"

#include "engine/base/text.h"
#include "engine/zendo/html/html_grammar.h"
#include "engine/zendo/text/text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

constexpr CharacterSet kDigits = CharacterSet("").addDigits();
constexpr CharacterSet kHexDigits = CharacterSet("abcdefABCDEF").addDigits();
constexpr CharacterSet kInReference = CharacterSet("").addLetters().addDigits();

}  // namespace

html_reference html_read_reference(std::string_view text, bool loose) {
  if (!text.starts_with("&#")) {
    const size_t end = text.substr(0, html_reference::LONGEST).find(';');
    if (end == text.npos || end < 2) return {};
    const std::string_view name = text.substr(1, end - 1);
    if (kInReference.countIn(name) != name.size()) return {};
    return {end + 1, entity_lookup(name)};
  }
  const bool isHex = text.size() > 2 && lowerCase(text[2]) == 'x';
  const size_t start = isHex ? 3 : 2;
  const std::string_view number = text.substr(start, html_reference::LONGEST - start);
  const size_t digits = (isHex ? kHexDigits : kDigits).countIn(number);
  const bool isClosed = digits < number.size() && number[digits] == ';';
  if (digits == 0 || !(isClosed || loose)) return {};
  uint64_t character = 0;
  zendo_strtoull_n(isHex ? 16 : 10, number.substr(0, digits), character);
  return {start + digits + isClosed, character <= 0x10FFFF ? static_cast<char32_t>(character) : 0};
}

size_t html_clean_value(std::string_view value, bool loose, char* output) {
  value = trimmed(value);
  char* to = output;
  while (!value.empty()) {
    if (value[0] == '&') {
      const html_reference reference = html_read_reference(value, loose);
      if (reference.character != 0) {
        to += zendo_unichar_to_utf8(reference.character, to, 4);
        value.remove_prefix(reference.length);
        continue;
      }
    }
    if (value[0] != '\n') *to++ = kHtmlBlank(value[0]) ? ' ' : value[0];
    value.remove_prefix(1);
  }
  return static_cast<size_t>(to - output);
}

}  // namespace Quellex
