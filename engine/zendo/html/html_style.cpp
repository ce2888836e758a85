#include "engine/zendo/html/html_style.h"

#include <algorithm>
#include <string>

#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/html/html_reference.h"

namespace Quellex {
namespace {

// The reasons for hiding that an element further inside may end, and those that a style sheet may.
constexpr uint8_t kUndoneInside = HTML_IN_INVISIBLE | HTML_IN_TINY;
constexpr uint8_t kUndoneBySheets =
    kUndoneInside | HTML_INVISIBLE | HTML_TINY | HTML_NOT_DISPLAYED | HTML_IS_HIDDEN;

constexpr CharacterSet kEscapes("\\\v");
constexpr CharacterSet kEndsPieceOfSheet("{};");
constexpr CharacterSet kEndsPlainDeclaration(";\"'([{");

// What a declaration says about text.
enum class Says {
  NOTHING,  // browsers pass over it
  HIDES,
  AS_OUTSIDE,  // no more hidden than what is around it
  SHOWS,
};

struct Declaration {
  std::string_view name;
  std::string_view value;
  bool isImportant = false;

  explicit Declaration(std::string_view text) {
    const size_t colon = text.find(':');
    if (colon == text.npos) return;
    value = text.substr(colon + 1);
    if (const size_t mark = value.find('!'); mark != value.npos) {
      isImportant = equalNoCase(trimmed(value.substr(mark + 1)), "important");
      if (!isImportant) return;  // browsers pass over it
      value = value.substr(0, mark);
    }
    name = trimmed(text.substr(0, colon));
    value = trimmed(value);
    setsAll = equalNoCase(name, "all");
  }

  bool sets(std::string_view property) const {
    return setsAll || (name.size() == property.size() && equalNoCase(name, property));
  }
  Says saysOf(Says (*says)(std::string_view)) const { return setsAll ? Says::SHOWS : says(value); }

 private:
  bool setsAll = false;
};

// Cuts the first declaration off. Semicolons in quotes and brackets end none.
std::string_view takeDeclaration(std::string_view& style) {
  std::string closers;  // of what is open
  size_t end = kEndsPlainDeclaration.countOut(style);
  for (; end < style.size(); ++end) {
    const char c = style[end];
    const bool inQuotes = !closers.empty() && (closers.back() == '"' || closers.back() == '\'');
    if (!closers.empty() && c == closers.back()) {
      closers.pop_back();
    } else if (inQuotes) {
      continue;
    } else if (c == '"' || c == '\'') {
      closers += c;
    } else if (c == '(') {
      closers += ')';
    } else if (c == '[' || c == '{') {
      closers += static_cast<char>(c + 2);
    } else if (c == ';' && closers.empty()) {
      break;
    }
  }
  const std::string_view declaration = style.substr(0, end);
  style.remove_prefix(end < style.size() ? end + 1 : end);
  return declaration;
}

template <size_t N>
bool isOneOf(std::string_view text, const std::string_view (&words)[N]) {
  return std::ranges::any_of(words, [&](std::string_view word) { return equalNoCase(text, word); });
}

Says displaySays(std::string_view value) { return equalNoCase(value, "none") ? Says::HIDES : Says::SHOWS; }

// About how many pixels a size has. It may stand in "calc()".
double pixelsOf(std::string_view size) {
  constexpr double kInOthers = 16;  // so many are in an em, and other units count alike
  size.remove_prefix(std::min(size.find_first_of("-.0123456789"), size.size()));
  size_t end = 0;
  const double number = parseDouble(size, &end);
  return startsWithNoCase(size.substr(end), "p") ? number : number * kInOthers;
}

// How far a declaration sets a box off from what stands beside it.
double pixelsBeside(const Declaration& declaration) {
  const auto has = [&](std::string_view word) {
    return findNoCase(declaration.name, word) != declaration.name.npos;
  };
  if (equalNoCase(declaration.name, "width") || equalNoCase(declaration.name, "min-width"))
    return pixelsOf(declaration.value);
  if ((!has("margin") && !has("padding")) || has("top") || has("bottom") || has("block")) return 0;
  const std::vector<std::string_view> sizes = splitViews(declaration.value, " ", false, true);
  if (sizes.size() > 1) return pixelsOf(sizes[1]) + pixelsOf(sizes[sizes.size() > 3 ? 3 : 1]);
  return pixelsOf(sizes[0]) * (has("left") || has("right") ? 1 : 2);
}

// Whether a box stands apart from the next one at least as far as words do.
bool hasGap(std::string_view style) {
  constexpr double kBlank = 3;
  double gap = 0;
  while (!style.empty()) gap += pixelsBeside(Declaration(takeDeclaration(style)));
  return gap >= kBlank;
}

// A box that stands in a line is part of the words around it, unless it leaves a gap.
std::optional<bool> isBlock(std::string_view display, std::string_view style) {
  static constexpr std::string_view kInline[] = {"inline", "contents", "ruby", "ruby-text"};
  static constexpr std::string_view kBlock[] = {"block",     "flex",      "grid",       "table",
                                                "list-item", "flow-root", "table-cell", "table-row"};
  if (isOneOf(display, kInline)) return false;
  if (isOneOf(display, kBlock)) return true;
  if (startsWithNoCase(display, "inline-") && !hasGap(style)) return false;
  return {};
}

Says visibilitySays(std::string_view value) {
  if (equalNoCase(value, "hidden") || equalNoCase(value, "collapse")) return Says::HIDES;
  return equalNoCase(value, "inherit") ? Says::AS_OUTSIDE : Says::SHOWS;
}

// Nobody can read text without a size, or below two points or pixels.
Says sizeSays(std::string_view value) {
  static constexpr std::string_view kRelative[] = {"em", "ex",      "%",      "ch",      "cap",  "ic",
                                                   "lh", "smaller", "larger", "inherit", "unset"};
  static constexpr std::string_view kAbsolute[] = {"px", "pt", "pc",  "cm", "mm",
                                                   "in", "q",  "rem", "vw", "vh"};
  size_t end = 0;
  const double number = parseDouble(value, &end);
  const std::string_view unit = value.substr(end);
  if (isOneOf(unit, kRelative)) return end > 0 && number == 0 ? Says::HIDES : Says::AS_OUTSIDE;
  if (end == 0) return Says::SHOWS;
  if (number < 0) return Says::NOTHING;
  if (number == 0) return unit.empty() || isOneOf(unit, kAbsolute) ? Says::HIDES : Says::NOTHING;
  return number < 2 && (equalNoCase(unit, "px") || equalNoCase(unit, "pt")) ? Says::HIDES : Says::SHOWS;
}

Says fontSays(std::string_view) { return Says::SHOWS; }

// Where text is scaled, one of a single point may be as large as any other.
Says scaleSays(std::string_view value) {
  static constexpr std::string_view kAsItIs[] = {"1",       "100%",    "normal", "none",
                                                 "inherit", "initial", "unset"};
  return isOneOf(value, kAsItIs) ? Says::NOTHING : Says::SHOWS;
}

// A property that can hide text, the reason that it gives, and the weaker one that it may end.
struct Property {
  std::string_view name;
  Says (*says)(std::string_view value);
  uint8_t reason;
  uint8_t weaker;
};
constexpr Property kProperties[] = {
    {"display", displaySays, HTML_NOT_DISPLAYED, HTML_IS_HIDDEN},
    {"visibility", visibilitySays, HTML_INVISIBLE, HTML_IN_INVISIBLE},
    {"font-size", sizeSays, HTML_TINY, HTML_IN_TINY},
    {"font", fontSays, HTML_TINY, HTML_IN_TINY},
    {"zoom", scaleSays, HTML_TINY, HTML_IN_TINY},
    {"scale", scaleSays, HTML_TINY, HTML_IN_TINY},
    {"transform", scaleSays, HTML_TINY, HTML_IN_TINY},
    {"-webkit-transform", scaleSays, HTML_TINY, HTML_IN_TINY},
    {"font-size-adjust", scaleSays, HTML_TINY, HTML_IN_TINY},
    {"size-adjust", scaleSays, HTML_TINY, HTML_IN_TINY},  // of a font that the sheet brings along
};

// Properties that show a text which stands in the style itself, or in an attribute.
constexpr std::string_view kTextProperties[] = {"content", "list-style", "list-style-type", "quotes",
                                                "prefix",  "suffix",     "symbols"};

std::string withoutComments(std::string_view sheet) {
  std::string rest;
  for (size_t start; (start = sheet.find("/*")) != sheet.npos;) {
    rest.append(sheet.substr(0, start)).append(" ");
    const size_t end = sheet.find("*/", start + 2);
    sheet.remove_prefix(end == sheet.npos ? sheet.size() : end + 2);
  }
  return rest.append(sheet);
}

// Takes what stands behind a backslash: a character, or its number, which is added as HTML writes it.
void takeEscape(std::string_view& rest, std::string& text) {
  constexpr CharacterSet kHexDigits = CharacterSet("abcdefABCDEF").addDigits();
  const size_t digits = kHexDigits.countIn(rest.substr(0, 6));
  const size_t length = std::min(std::max<size_t>(digits, 1), rest.size());
  if (digits > 0)
    text.append("&#x").append(rest.substr(0, digits)).append(";");
  else
    text.append(rest.substr(0, length));
  rest.remove_prefix(length);
  if (digits > 0 && rest.starts_with(' ')) rest.remove_prefix(1);
}

std::string withoutEscapes(std::string_view sheet) {
  std::string marked, plain;
  for (size_t escape; (escape = sheet.find('\\')) != sheet.npos;) {
    marked += sheet.substr(0, escape);
    sheet.remove_prefix(escape + 1);
    takeEscape(sheet, marked);
  }
  html_read_value(marked.append(sheet), HtmlReading::BROWSERS_VALUE, plain);
  return plain;
}

// Takes the text that one declaration adds to the page.
void takeAddedText(std::string_view& rest, html_sheet& all) {
  char quote = '\0';
  while (!rest.empty() && (quote || (rest[0] != ';' && rest[0] != '}'))) {
    const char c = rest[0];
    rest.remove_prefix(1);
    if (!quote && (c == '"' || c == '\'')) {
      quote = c;
    } else if (c == quote) {
      quote = '\0';
    } else if (!quote && startsWithNoCase(rest, "ttr(") && lowerCase(c) == 'a') {
      const std::string_view name = rest.substr(4, rest.find_first_of("),", 4) - 4);
      all.attributes.insert(lowered(trimmed(name)));
      rest.remove_prefix(4 + name.size());
    } else if (quote && c == '\\') {
      takeEscape(rest, all.text);
    } else if (quote) {
      all.text += c;
    }
  }
  all.text += ' ';
}

// Takes the rules that force letters to run from right to left, as spam does to disguise words. Those that
// force them from left to right are left out: honest pages hold numbers in Hebrew or Arabic text so.
void readTurned(std::string_view sheet, TurnedElements& turned) {
  while (!sheet.empty()) {
    const std::string_view rule = sheet.substr(0, sheet.find('}'));
    sheet.remove_prefix(std::min(rule.size() + 1, sheet.size()));
    const size_t open = rule.rfind('{');
    if (open == rule.npos) continue;
    const html_effect effect = html_effect_of(rule.substr(open + 1), false);
    if (!effect.overridesDirection.value_or(false) || !effect.isRightToLeft.value_or(true)) continue;
    const std::string_view selectors = rule.substr(0, open);
    turned.add(selectors.substr(selectors.find_last_of("{;") + 1));
  }
}

html_effect readStyle(const std::string_view written, bool isHidden) {
  std::string_view style = written;
  html_effect effect;
  uint8_t mayShow = 0;
  std::optional<std::string_view> display;
  while (!style.empty()) {
    const Declaration declaration(takeDeclaration(style));
    const auto isNamed = [&](std::string_view name) {
      return declaration.name.size() == name.size() && equalNoCase(declaration.name, name);
    };
    if (isNamed("display")) display = declaration.value;
    if (isNamed("direction")) effect.isRightToLeft = equalNoCase(declaration.value, "rtl");
    if (isNamed("unicode-bidi"))
      effect.overridesDirection = findNoCase(declaration.value, "override") != declaration.value.npos;
    for (const Property& property : kProperties) {
      if (!declaration.sets(property.name)) continue;
      const Says says = declaration.saysOf(property.says);
      if (says == Says::HIDES) effect.adds |= property.reason;
      if (says == Says::SHOWS) effect.ends |= property.weaker & kUndoneInside;
      if (says > Says::HIDES) mayShow |= property.reason;
      effect.isScaled |= says == Says::SHOWS && property.says == scaleSays;
    }
  }
  if (display) effect.isBlock = isBlock(*display, written);
  if (isHidden && !(mayShow & HTML_NOT_DISPLAYED)) effect.adds |= HTML_IS_HIDDEN;
  // Where declarations disagree, order, importance and the browser decide: the text may be seen.
  effect.adds &= static_cast<uint8_t>(~mayShow);
  return effect;
}

}  // namespace

html_effect html_effect_of(std::string_view style, bool isHidden) {
  if (style.find("/*") == style.npos && kEscapes.countOut(style) == style.size())
    return readStyle(style, isHidden);
  // Only who wants to be misread puts comments or escapes into a style, so it is not believed to hide text.
  html_effect effect = readStyle(withoutEscapes(withoutComments(style)), false);
  effect.ends = kUndoneInside;
  effect.adds = HTML_SEEN;
  return effect;
}

void html_read_sheet(std::string_view written, html_sheet& all) {
  const std::string text = withoutComments(written);
  std::string_view sheet = text;
  if (findNoCase(sheet, "@import") != sheet.npos && findNoCase(sheet, "data:") != sheet.npos)
    all.undone |= kUndoneBySheets;  // the sheet that it brings along may show anything
  // Animations, and rules for first lines and letters, outdo the style of an element.
  const bool isStrong =
      findNoCase(sheet, "@keyframes") != sheet.npos || findNoCase(sheet, ":first-l") != sheet.npos;
  if (findNoCase(sheet, "override") != sheet.npos) readTurned(withoutEscapes(sheet), all.turned);
  while (!sheet.empty()) {
    const std::string_view piece = sheet.substr(0, kEndsPieceOfSheet.countOut(sheet));
    const Declaration declaration(piece);
    const std::string_view name = trimmed(piece.substr(0, piece.find(':')));
    if (isOneOf(name, kTextProperties)) {  // a "!" in the text marks nothing
      sheet.remove_prefix(piece.find(':') + 1);
      takeAddedText(sheet, all);
      continue;
    }
    sheet.remove_prefix(std::min(piece.size() + 1, sheet.size()));
    // A property whose name holds an escape may be any. In the name of a class an escape is harmless.
    if (declaration.name.find('\\') != piece.npos && declaration.name.find_first_of(" .#[") == piece.npos)
      all.undone |= kUndoneBySheets;
    for (const Property& property : kProperties) {
      if (!declaration.sets(property.name)) continue;
      const Says says = declaration.saysOf(property.says);
      if (says == Says::SHOWS) all.undone |= property.weaker;
      const bool outdoesStyle = isStrong || declaration.isImportant || property.says == scaleSays;
      if (says > Says::HIDES && outdoesStyle) all.undone |= property.reason;
    }
  }
}

}  // namespace Quellex
