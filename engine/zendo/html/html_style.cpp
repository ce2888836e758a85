#include "engine/zendo/html/html_style.h"

#include "engine/base/text.h"

namespace Quellex {
namespace {

// Cuts the first declaration off. Semicolons in quotes and parentheses end none.
std::string_view takeDeclaration(std::string_view& style) {
  char quote = '\0';
  int depth = 0;
  size_t end = 0;
  for (; end < style.size(); ++end) {
    const char c = style[end];
    if (quote) {
      if (c == quote) quote = '\0';
    } else if (c == '"' || c == '\'') {
      quote = c;
    } else if (c == '(') {
      ++depth;
    } else if (c == ')') {
      --depth;
    } else if (c == ';' && depth <= 0) {
      break;
    }
  }
  const std::string_view declaration = style.substr(0, end);
  style.remove_prefix(end < style.size() ? end + 1 : end);
  return declaration;
}

// Too small to be read: nothing at all, or a point.
bool isTiny(std::string_view size) {
  size_t end = 0;
  const double number = parseDouble(size, &end);
  const std::string_view unit = trimmed(size.substr(end));
  return end > 0 && (number == 0 || (number < 2 && (equalNoCase(unit, "px") || equalNoCase(unit, "pt"))));
}

// What the declarations of a style say about one reason.
struct Sayings {
  bool hides = false;
  bool shows = false;

  void add(bool hiding) { (hiding ? hides : shows) = true; }
  // Where they disagree, order, importance and the browser decide: the text may be seen.
  uint8_t reason(html_hiding reason, uint8_t outside, bool canUndo) const {
    if (shows && canUndo) return 0;
    return hides && !shows ? reason : outside & reason;
  }
};

}  // namespace

uint8_t html_hiding_of(std::string_view style, uint8_t outside) {
  // Comments and escapes are for those who want to be misread.
  if (style.find("/*") != style.npos || style.find('\\') != style.npos) return outside;
  Sayings display, visibility, size;
  while (!style.empty()) {
    const std::string_view declaration = takeDeclaration(style);
    const size_t colon = declaration.find(':');
    if (colon == declaration.npos) continue;
    const std::string_view name = trimmed(declaration.substr(0, colon));
    std::string_view value = declaration.substr(colon + 1);
    value = trimmed(value.substr(0, value.find('!')));  // !important

    if (equalNoCase(name, "display")) display.add(equalNoCase(value, "none"));
    if (equalNoCase(name, "visibility")) visibility.add(equalNoCase(value, "hidden"));
    if (equalNoCase(name, "font-size")) size.add(isTiny(value));
    if (equalNoCase(name, "font") || equalNoCase(name, "all")) size.add(false);
    if (equalNoCase(name, "all")) visibility.add(false);
  }
  return display.reason(HTML_NOT_DISPLAYED, outside, false) |
         visibility.reason(HTML_INVISIBLE, outside, true) | size.reason(HTML_TINY, outside, true);
}

}  // namespace Quellex
