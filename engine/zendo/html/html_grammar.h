// The tags and attributes of HTML 4.01, by the numbers that callbacks get, and its
// character entities.
#pragma once

#include <string_view>

namespace Quellex {

enum html_tag : int {
  HTML_COMMENT = 0,
  HTML_A = 1,
  HTML_ABBR = 2,
  HTML_ACRONYM = 3,
  HTML_ADDRESS = 4,
  HTML_APPLET = 5,
  HTML_AREA = 6,
  HTML_B = 7,
  HTML_BASE = 8,
  HTML_BASEFONT = 9,
  HTML_BDO = 10,
  HTML_BIG = 12,
  HTML_BLOCKQUOTE = 14,
  HTML_BODY = 15,
  HTML_BR = 16,
  HTML_BUTTON = 17,
  HTML_CAPTION = 19,
  HTML_CENTER = 20,
  HTML_CITE = 21,
  HTML_CODE = 22,
  HTML_COL = 23,
  HTML_COLGROUP = 24,
  HTML_DD = 25,
  HTML_DEL = 26,
  HTML_DFN = 27,
  HTML_DIR = 28,
  HTML_DIV = 29,
  HTML_DL = 30,
  HTML_DT = 31,
  HTML_EM = 32,
  HTML_FIELDSET = 34,
  HTML_FONT = 35,
  HTML_FORM = 36,
  HTML_FRAME = 37,
  HTML_FRAMESET = 38,
  HTML_H = 39,  // h1 to h6
  HTML_HEAD = 40,
  HTML_HR = 41,
  HTML_HTML = 42,
  HTML_I = 43,
  HTML_IFRAME = 44,
  HTML_IMG = 46,
  HTML_INPUT = 47,
  HTML_INS = 48,
  HTML_ISINDEX = 49,
  HTML_KBD = 50,
  HTML_LABEL = 52,
  HTML_LEGEND = 53,
  HTML_LI = 54,
  HTML_LINK = 55,
  HTML_MAP = 57,
  HTML_MENU = 59,
  HTML_META = 60,
  HTML_NOFRAMES = 64,
  HTML_NOSCRIPT = 65,
  HTML_OBJECT = 66,
  HTML_OL = 67,
  HTML_OPTGROUP = 68,
  HTML_OPTION = 69,
  HTML_P = 70,
  HTML_PARAM = 71,
  HTML_PRE = 73,
  HTML_Q = 74,
  HTML_S = 75,
  HTML_SAMP = 76,
  HTML_SCRIPT = 77,
  HTML_SELECT = 78,
  HTML_SMALL = 79,
  HTML_SPAN = 81,
  HTML_STRIKE = 82,
  HTML_STRONG = 83,
  HTML_STYLE = 84,
  HTML_SUB = 85,
  HTML_SUP = 86,
  HTML_TABLE = 87,
  HTML_TBODY = 88,
  HTML_TD = 89,
  HTML_TEXTAREA = 90,
  HTML_TFOOT = 91,
  HTML_TH = 92,
  HTML_THEAD = 93,
  HTML_TITLE = 94,
  HTML_TR = 95,
  HTML_TT = 96,
  HTML_U = 97,
  HTML_UL = 98,
  HTML_VAR = 99,
  HTML_UNLISTED = 102,  // any other name
  HTML_NO_TAG = 103,
};

enum html_attribute : int {
  HTML_ATTR_NONE = 104,
  HTML_ATTR_ACTION = 105,
  HTML_ATTR_ALT = 106,
  HTML_ATTR_ARCHIVE = 107,
  HTML_ATTR_BACKGROUND = 108,
  HTML_ATTR_CITE = 109,
  HTML_ATTR_CLASSID = 110,
  HTML_ATTR_CODEBASE = 111,
  HTML_ATTR_CONTENT = 112,
  HTML_ATTR_DATA = 113,
  HTML_ATTR_HREF = 114,
  HTML_ATTR_HTTP_EQUIV = 115,
  HTML_ATTR_LONGDESC = 116,
  HTML_ATTR_PROFILE = 117,
  HTML_ATTR_SRC = 118,
  HTML_ATTR_USEMAP = 119,
  HTML_ATTR_OTHER = 120,
};

// By name, in any letter case; HTML_UNLISTED and HTML_ATTR_OTHER for all others.
html_tag html_tag_by_name(std::string_view name);
html_attribute html_attribute_by_name(std::string_view name);
// Empty for a comment and for what is unlisted.
std::string_view html_tag_name(int tag);
// Whether HTML 4.01 knows the attribute at all.
bool html_known_attribute(std::string_view name);

// A line ends where this tag ends.
bool html_breaks_text(int tag);
// The tag has no content: it is never open.
bool html_ignored(int tag);
// Text directly inside the tag is visible: where HTML 4.01 allows text.
bool html_shows_text(int tag);

// The character that an HTML entity name (without "&" and ";") stands for, 0 for none.
char32_t entity_lookup(std::string_view name);

}  // namespace Quellex
