#include "engine/zendo/html/html_grammar.h"

#include <algorithm>
#include <array>

#include "engine/kit/name_table.h"

namespace Quellex {
namespace {

enum Property : uint8_t { BREAKS = 1, IGNORED = 2, HIDES = 4 };

struct Tag {
  std::string_view name;
  html_tag number;
  uint8_t properties = 0;
};

constexpr Tag kTags[] = {
    {"a", HTML_A},
    {"abbr", HTML_ABBR},
    {"acronym", HTML_ACRONYM},
    {"address", HTML_ADDRESS, BREAKS},
    {"applet", HTML_APPLET, HIDES},
    {"area", HTML_AREA, BREAKS | IGNORED},
    {"b", HTML_B},
    {"base", HTML_BASE, BREAKS | IGNORED},
    {"basefont", HTML_BASEFONT, IGNORED},
    {"bdo", HTML_BDO},
    {"big", HTML_BIG},
    {"blockquote", HTML_BLOCKQUOTE, BREAKS},
    {"body", HTML_BODY, BREAKS},
    {"br", HTML_BR, BREAKS | IGNORED},
    {"button", HTML_BUTTON},
    {"caption", HTML_CAPTION, BREAKS},
    {"center", HTML_CENTER, BREAKS},
    {"cite", HTML_CITE},
    {"code", HTML_CODE},
    {"col", HTML_COL, BREAKS | IGNORED},
    {"colgroup", HTML_COLGROUP, BREAKS | HIDES},
    {"dd", HTML_DD},
    {"del", HTML_DEL},
    {"dfn", HTML_DFN},
    {"dir", HTML_DIR, BREAKS},
    {"div", HTML_DIV, BREAKS},
    {"dl", HTML_DL, BREAKS | HIDES},
    {"dt", HTML_DT},
    {"em", HTML_EM},
    {"fieldset", HTML_FIELDSET, BREAKS | HIDES},
    {"font", HTML_FONT},
    {"form", HTML_FORM, BREAKS | HIDES},
    {"frame", HTML_FRAME, BREAKS | IGNORED},
    {"frameset", HTML_FRAMESET, BREAKS | HIDES},
    {"h1", HTML_H, BREAKS},
    {"h2", HTML_H, BREAKS},
    {"h3", HTML_H, BREAKS},
    {"h4", HTML_H, BREAKS},
    {"h5", HTML_H, BREAKS},
    {"h6", HTML_H, BREAKS},
    {"head", HTML_HEAD, BREAKS | HIDES},
    {"hr", HTML_HR, BREAKS | IGNORED},
    {"html", HTML_HTML, BREAKS | HIDES},
    {"i", HTML_I},
    {"iframe", HTML_IFRAME},
    {"img", HTML_IMG, IGNORED},
    {"input", HTML_INPUT, IGNORED},
    {"ins", HTML_INS},
    {"isindex", HTML_ISINDEX, BREAKS | IGNORED},
    {"kbd", HTML_KBD},
    {"label", HTML_LABEL},
    {"legend", HTML_LEGEND, BREAKS},
    {"li", HTML_LI, BREAKS},
    {"link", HTML_LINK, IGNORED},
    {"map", HTML_MAP, HIDES},
    {"menu", HTML_MENU, BREAKS},
    {"meta", HTML_META, BREAKS | IGNORED},
    {"noframes", HTML_NOFRAMES},
    {"noscript", HTML_NOSCRIPT},
    {"object", HTML_OBJECT, HIDES},
    {"ol", HTML_OL, BREAKS},
    {"optgroup", HTML_OPTGROUP, BREAKS | HIDES},
    {"option", HTML_OPTION, BREAKS},
    {"p", HTML_P, BREAKS},
    {"param", HTML_PARAM, BREAKS | IGNORED},
    {"pre", HTML_PRE, BREAKS},
    {"q", HTML_Q},
    {"s", HTML_S},
    {"samp", HTML_SAMP},
    {"script", HTML_SCRIPT, HIDES},
    {"select", HTML_SELECT, HIDES},
    {"small", HTML_SMALL},
    {"span", HTML_SPAN},
    {"strike", HTML_STRIKE},
    {"strong", HTML_STRONG},
    {"style", HTML_STYLE, HIDES},
    {"sub", HTML_SUB},
    {"sup", HTML_SUP},
    {"table", HTML_TABLE, BREAKS | HIDES},
    {"tbody", HTML_TBODY, BREAKS | HIDES},
    {"td", HTML_TD, BREAKS},
    {"textarea", HTML_TEXTAREA},
    {"tfoot", HTML_TFOOT, BREAKS | HIDES},
    {"th", HTML_TH, BREAKS},
    {"thead", HTML_THEAD, BREAKS | HIDES},
    {"title", HTML_TITLE, BREAKS},
    {"tr", HTML_TR, BREAKS | HIDES},
    {"tt", HTML_TT},
    {"u", HTML_U},
    {"ul", HTML_UL, BREAKS},
    {"var", HTML_VAR},
};

constexpr std::array<uint8_t, HTML_NO_TAG + 1> kProperties = [] {
  std::array<uint8_t, HTML_NO_TAG + 1> table{};
  for (const Tag& tag : kTags) table[tag.number] = tag.properties;
  table[HTML_COMMENT] = HIDES;
  table[HTML_UNLISTED] = BREAKS | IGNORED;
  return table;
}();

bool has(int tag, Property property) {
  return tag >= 0 && tag < HTML_NO_TAG && (kProperties[static_cast<size_t>(tag)] & property) != 0;
}

// The first of them have numbers of their own, in this order.
constexpr std::string_view kAttributes[] = {
    "action",     "alt",      "archive",   "background",     "cite",        "classid",    "codebase",
    "content",    "data",     "href",      "http-equiv",     "longdesc",    "profile",    "src",
    "usemap",     "abbr",     "accept",    "accept-charset", "accesskey",   "align",      "alink",
    "axis",       "bgcolor",  "border",    "cellpadding",    "cellspacing", "char",       "charoff",
    "charset",    "checked",  "class",     "clear",          "code",        "codetype",   "color",
    "cols",       "colspan",  "compact",   "coords",         "datetime",    "declare",    "defer",
    "dir",        "disabled", "enctype",   "face",           "for",         "frame",      "frameborder",
    "headers",    "height",   "hreflang",  "hspace",         "id",          "ismap",      "label",
    "lang",       "language", "link",      "marginheight",   "marginwidth", "maxlength",  "media",
    "method",     "multiple", "name",      "nohref",         "noresize",    "noshade",    "nowrap",
    "object",     "onblur",   "onchange",  "onclick",        "ondblclick",  "onfocus",    "onkeydown",
    "onkeypress", "onkeyup",  "onload",    "onmousedown",    "onmousemove", "onmouseout", "onmouseover",
    "onmouseup",  "onreset",  "onselect",  "onsubmit",       "onunload",    "prompt",     "readonly",
    "rel",        "rev",      "rows",      "rowspan",        "rules",       "scheme",     "scope",
    "scrolling",  "selected", "shape",     "size",           "span",        "standby",    "start",
    "style",      "summary",  "tabindex",  "target",         "text",        "title",      "type",
    "valign",     "value",    "valuetype", "version",        "vlink",       "vspace",     "width",
};

struct Entity {
  std::string_view name;
  char32_t character;
};
constexpr Entity kEntities[] = {
#include "entities.inc"
};

int findAttribute(std::string_view name) {
  static const NameTable table(kAttributes);
  return table.findNoCase(name);
}

}  // namespace

html_tag html_tag_by_name(std::string_view name) {
  static const NameTable table(kTags);
  const int place = table.findNoCase(name);
  return place < 0 ? HTML_UNLISTED : kTags[place].number;
}

std::string_view html_tag_name(int tag) {
  const auto found = std::ranges::find(kTags, tag, &Tag::number);
  return found == std::end(kTags) ? std::string_view() : found->name;
}

html_attribute html_attribute_by_name(std::string_view name) {
  const int place = findAttribute(name);
  const bool numbered = place >= 0 && place < HTML_ATTR_OTHER - HTML_ATTR_ACTION;
  return numbered ? static_cast<html_attribute>(HTML_ATTR_ACTION + place) : HTML_ATTR_OTHER;
}

bool html_known_attribute(std::string_view name) { return findAttribute(name) >= 0; }

bool html_breaks_text(int tag) { return has(tag, BREAKS); }
bool html_ignored(int tag) { return has(tag, IGNORED); }
bool html_shows_text(int tag) { return !has(tag, HIDES); }

char32_t entity_lookup(std::string_view name) {
  static const NameTable table(kEntities);
  const int place = table.find(name);
  return place < 0 ? 0 : kEntities[place].character;
}

}  // namespace Quellex
