#include "engine/zendo/html/browser_page.h"

#include <algorithm>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/kit/name_table.h"

namespace Quellex {
namespace {

// Browsers, too, stop nesting at about this depth.
constexpr size_t kMostOpenTags = usualOrSmall(500, 5);

enum Trait : int {
  EMPTY = 1 << 0,       // has no content
  HEAD = 1 << 1,        // doesn't start the body
  SPECIAL = 1 << 2,     // its end tag closes all inside of it, and few others close it
  FORMATTING = 1 << 3,  // a text style: blocks inside of it outlive its end tag
  ALONE = 1 << 4,       // ends another one of its name
  FIRM = 1 << 5,        // an item inside of it ends none outside
  BORDER = 1 << 6,      // nothing inside of it closes what is outside
  BLOCK = 1 << 7,       // ends a paragraph
  SIZED = 1 << 8,       // brings a font size
  ITEM = 1 << 9,
  TERM = 1 << 10,
  HEADING = 1 << 11,
  RUBY = 1 << 12,
  CHOICE = 1 << 13,
  BUTTON = 1 << 14,
  TABLE = 1 << 15,
  CELL = 1 << 16,
  LINE = 1 << 17,    // stands on lines of its own, though it ends no paragraph
  UNSEEN = 1 << 18,  // browsers never show what it holds
  HIDDEN = 1 << 19,  // browsers show what it holds only where a style or an attribute says so

  LOOSE_BLOCK = SPECIAL | BLOCK,
  FIRM_BLOCK = LOOSE_BLOCK | FIRM,
  ENCLOSURE = SPECIAL | FIRM | BORDER,
};

}  // namespace

struct BrowserPage::Kind {
  std::string_view name;
  int traits = 0;
  int level = 0;  // in a table: 1 for groups of rows, 2 for rows, 3 for cells

  bool is(int trait) const { return (traits & trait) != 0; }
  bool isBlock() const { return is(BLOCK | LINE) || level > 0; }
};

namespace {

using Kind = BrowserPage::Kind;

constexpr Kind kKinds[] = {
    {"a", FORMATTING | ALONE},
    {"address", LOOSE_BLOCK},
    {"applet", ENCLOSURE},
    {"area", EMPTY},
    {"article", FIRM_BLOCK},
    {"aside", FIRM_BLOCK},
    {"audio", UNSEEN},
    {"b", FORMATTING},
    {"base", EMPTY | HEAD},
    {"basefont", EMPTY | HEAD},
    {"bgsound", EMPTY | HEAD},
    {"big", FORMATTING},
    {"blockquote", FIRM_BLOCK},
    {"br", EMPTY | LINE},
    {"button", SPECIAL | FIRM | SIZED | BUTTON},
    {"caption", ENCLOSURE | CELL, 3},
    {"center", FIRM_BLOCK},
    {"code", FORMATTING},
    {"col", EMPTY, 1},
    {"colgroup", EMPTY, 1},
    {"datalist", HIDDEN},
    {"dd", FIRM_BLOCK | TERM},
    {"details", FIRM_BLOCK},
    {"dialog", FIRM_BLOCK | HIDDEN},
    {"dir", FIRM_BLOCK},
    {"div", LOOSE_BLOCK},
    {"dl", FIRM_BLOCK},
    {"dt", FIRM_BLOCK | TERM},
    {"em", FORMATTING},
    {"embed", EMPTY},
    {"fieldset", FIRM_BLOCK},
    {"figcaption", FIRM_BLOCK},
    {"figure", FIRM_BLOCK},
    {"font", FORMATTING},
    {"footer", FIRM_BLOCK},
    {"form", FIRM_BLOCK},
    {"frame", EMPTY},
    {"h1", FIRM_BLOCK | HEADING},
    {"h2", FIRM_BLOCK | HEADING},
    {"h3", FIRM_BLOCK | HEADING},
    {"h4", FIRM_BLOCK | HEADING},
    {"h5", FIRM_BLOCK | HEADING},
    {"h6", FIRM_BLOCK | HEADING},
    {"header", FIRM_BLOCK},
    {"hgroup", FIRM_BLOCK},
    {"hr", EMPTY | BLOCK},
    {"i", FORMATTING},
    {"image", EMPTY},
    {"img", EMPTY},
    {"input", EMPTY | CHOICE},
    {"keygen", EMPTY},
    {"legend", LINE},
    {"li", FIRM_BLOCK | ITEM},
    {"link", EMPTY | HEAD},
    {"listing", FIRM_BLOCK},
    {"main", FIRM_BLOCK},
    {"marquee", ENCLOSURE},
    {"menu", FIRM_BLOCK},
    {"meta", EMPTY | HEAD},
    {"meter", UNSEEN},
    {"nav", FIRM_BLOCK},
    {"nobr", FORMATTING | ALONE},
    {"noscript", SPECIAL | FIRM},
    {"object", ENCLOSURE},
    {"ol", FIRM_BLOCK},
    {"optgroup", LINE},
    {"option", LINE},
    {"p", LOOSE_BLOCK},
    {"param", EMPTY},
    {"plaintext", FIRM_BLOCK},
    {"pre", FIRM_BLOCK},
    {"progress", UNSEEN},
    {"rb", RUBY},
    {"rp", RUBY | HIDDEN},
    {"rt", RUBY},
    {"rtc", RUBY},
    {"s", FORMATTING},
    {"search", FIRM_BLOCK},
    {"section", FIRM_BLOCK},
    {"select", ENCLOSURE | SIZED | CHOICE},
    {"small", FORMATTING},
    {"source", EMPTY},
    {"strike", FORMATTING},
    {"strong", FORMATTING},
    {"summary", FIRM_BLOCK},
    {"table", ENCLOSURE | BLOCK | SIZED | TABLE},
    {"tbody", SPECIAL | FIRM, 1},
    {"td", ENCLOSURE | CELL, 3},
    {"template", ENCLOSURE | TABLE | UNSEEN},
    {"textarea", SPECIAL | FIRM | SIZED},
    {"tfoot", SPECIAL | FIRM, 1},
    {"th", ENCLOSURE | CELL, 3},
    {"thead", SPECIAL | FIRM, 1},
    {"tr", SPECIAL | FIRM, 2},
    {"track", EMPTY},
    {"tt", FORMATTING},
    {"u", FORMATTING},
    {"ul", FIRM_BLOCK},
    {"video", UNSEEN},
    {"wbr", EMPTY},
    {"xmp", FIRM_BLOCK},
};
constexpr Kind kOther;
constexpr Kind kHtmlInForeign = {"", ENCLOSURE};

constexpr const Kind* named(std::string_view name) { return std::ranges::find(kKinds, name, &Kind::name); }
constexpr const Kind *kButton = named("button"), *kCaption = named("caption"), *kForm = named("form"),
                     *kLineBreak = named("br"), *kNoscript = named("noscript"),
                     *kOptgroup = named("optgroup"), *kOption = named("option"), *kParagraph = named("p"),
                     *kSelect = named("select"), *kTable = named("table");

bool isBetweenCells(const Kind* kind) { return kind == kTable || kind->level == 1 || kind->level == 2; }

const Kind* kindOf(const HtmlTag& tag) {
  static const NameTable table(kKinds);
  const int place = table.find(tag.name);
  return place < 0 ? &kOther : &kKinds[place];
}

html_effect effectOf(const HtmlTag& tag, const Kind* kind = &kOther, bool isForeign = false) {
  // In SVG and MathML, and of a "marquee", browsers pass over the attribute "hidden".
  const bool isHidden =
      (tag.isHidden && !isForeign && tag.name != "marquee") || (kind->is(HIDDEN) && !tag.isOpen);
  if (!tag.style && !isHidden) return {};
  return html_effect_of(tag.style ? std::string_view(*tag.style) : std::string_view(), isHidden);
}

// Tags that lead from SVG and MathML back to HTML, and elements that hold HTML there.
bool leavesForeign(const HtmlTag& tag) {
  static constexpr std::string_view kLeaving[] = {
      "b",     "big",   "blockquote", "body",   "br",   "center", "code",  "dd", "div",  "dl",   "dt",
      "em",    "embed", "h1",         "h2",     "h3",   "h4",     "h5",    "h6", "head", "hr",   "i",
      "img",   "li",    "listing",    "menu",   "meta", "nobr",   "ol",    "p",  "pre",  "ruby", "s",
      "small", "span",  "strong",     "strike", "sub",  "sup",    "table", "tt", "u",    "ul",   "var"};
  static const NameTable table(kLeaving);
  return table.find(tag.name) >= 0 || (tag.id == HTML_FONT && tag.hasFont);
}
bool holdsHtml(const HtmlTag& tag) {
  static constexpr std::string_view kHolding[] = {"foreignobject", "desc", "title", "mi", "mo", "mn", "ms",
                                                  "mtext"};
  return std::ranges::count(kHolding, tag.name) > 0;
}

}  // namespace

// ---- Looking around

uint8_t BrowserPage::hiding() const {
  if (isFrameset_) return HTML_NOT_DISPLAYED;
  if (isTooDeep_) return HTML_SEEN;
  // What stands between the cells of a table is shown in front of it.
  size_t parent = open_.size();
  while (parent > 0 && isBetweenCells(open_[parent - 1].kind)) --parent;
  return hidingAround(parent + 1);
}

uint8_t BrowserPage::hidingOf(const HtmlTag& tag) const { return effectOf(tag).in(hiding()); }

template <class IsWanted>
size_t BrowserPage::findInside(int borders, IsWanted isWanted) const {
  for (size_t place = open_.size(); place > 0; --place) {
    if (isWanted(open_[place - 1])) return place;
    if (open_[place - 1].kind->is(borders)) break;
  }
  return 0;
}

size_t BrowserPage::find(const Kind* kind, int borders) const {
  return findInside(borders, [kind](const Element& element) { return element.kind == kind; });
}

size_t BrowserPage::find(int traits, int borders) const {
  return findInside(borders, [traits](const Element& element) { return element.kind->is(traits); });
}

// Whether a table is open, but none of its cells.
bool BrowserPage::isInTable() const {
  return findInside(BORDER, [](const Element& element) { return isBetweenCells(element.kind); }) > 0;
}

// ---- Start tags

void BrowserPage::open(const HtmlTag& tag) {
  if (isFrameset_ || isTooDeep_) return;
  const Kind* kind = kindOf(tag);
  if (isForeign() && !leavesForeign(tag)) return push(tag, &kOther, true);
  while (isForeign()) open_.pop_back();

  if (tag.id == HTML_HTML || tag.id == HTML_BODY) {
    const html_effect effect = effectOf(tag);
    root_ = effect.in(root_);
    isScaled_ |= effect.isScaled;
    body_.effect = effect;
    setDirection(body_, body_, tag);
    hasContent_ |= tag.id == HTML_BODY;
  } else if (tag.id == HTML_FRAMESET) {
    isFrameset_ = !hasContent_;  // browsers pass over a frameset behind content
  } else if (tag.name == "svg" || tag.name == "math") {
    push(tag, &kOther, true);
  } else if (kind == kNoscript && !hasContent_) {
    return;  // any text ends a "noscript" in the head, so it hides none
  } else if (tag.id != HTML_HEAD && (kind->level == 0 || enterTable(kind)) && endImplied(kind)) {
    hasContent_ |= kind->traits != 0 && !kind->is(HEAD);
    if (!kind->is(EMPTY))
      push(tag, kind, false);
    else if (kind->isBlock())
      addBox(hidingOf(tag));
  }
}

// Closes what is open in the table down to where this part belongs. False outside of tables: there
// browsers pass over such a tag.
bool BrowserPage::enterTable(const Kind* part) {
  size_t place = find(TABLE, 0);
  if (place == 0 || open_[place - 1].kind != kTable) return false;
  const int level = part == kCaption ? 1 : part->level;
  while (place < open_.size() && open_[place].kind->level > 0 && open_[place].kind->level < level) ++place;
  closeAt(place + 1);
  return true;
}

// Closes what was left open and can't hold the new tag. False when that tag opens nothing.
bool BrowserPage::endImplied(const Kind* kind) {
  const Kind* innermost = open_.empty() ? &kOther : open_.back().kind;
  for (const int such : {HEADING, RUBY})
    if (kind->is(such) && innermost->is(such)) closeAt(open_.size());
  if ((kind == kOption || kind == kOptgroup) && innermost == kOption) closeAt(open_.size());
  for (const int such : {ITEM, TERM})
    if (kind->is(such)) closeAt(find(such, FIRM));
  if (kind == kTable) closeAt(find(kTable, CELL));
  if (kind->is(BLOCK)) {
    const size_t paragraph = find(kParagraph, BORDER | BUTTON);
    // Whether a table ends the paragraph depends on the type of the document. So what hides only the
    // paragraph doesn't hide the table.
    if (paragraph > 0 && kind == kTable)
      open_[paragraph - 1].hiding &= hidingAround(paragraph);
    else
      closeAt(paragraph);
  }
  if (kind == kButton) closeAt(find(kButton, BORDER));
  if (kind->is(ALONE)) closeFormatting(kind);
  if (kind == kForm) return !std::exchange(hasForm_, true) && !isInTable();
  if (!kind->is(CHOICE)) return true;
  const size_t select = find(kSelect, BORDER);
  closeAt(select);
  return select == 0;
}

void BrowserPage::push(const HtmlTag& tag, const Kind* kind, bool isForeign) {
  if (isForeign && tag.isEmpty) return;
  isTooDeep_ = open_.size() == kMostOpenTags;
  if (isTooDeep_) return open_.clear();
  html_effect effect = effectOf(tag, kind, isForeign);
  isScaled_ |= effect.isScaled;
  const bool isDrawn = isForeign || ((effect.adds & HTML_TINY) && find(&kHtmlInForeign, 0) > 0);
  if (isScaled_ || isDrawn) effect.adds &= static_cast<uint8_t>(~HTML_TINY);
  if (kind->is(SIZED) || isDrawn || (tag.id == HTML_FONT && tag.hasFont)) effect.ends |= HTML_IN_TINY;
  if (kind == kSelect) effect.adds |= HTML_IN_SELECT;
  if (kind == kOption) effect.ends |= HTML_IN_SELECT;
  static constexpr std::string_view kRemarks[] = {"desc", "metadata", "title"};  // on a drawing
  const bool isRemark = isForeign && std::ranges::count(kRemarks, tag.name) > 0;
  const bool isUnseen =
      kind->is(UNSEEN) ? !tag.isOpen : kind->is(HIDDEN) && (effect.adds & HTML_IS_HIDDEN) != 0;
  if (isRemark || isUnseen) effect.adds |= HTML_BY_ITS_TAG;
  const uint8_t outside = kind->level > 0 ? hidingAround(open_.size() + 1) : hiding();
  const int listed = tag.id == HTML_UNLISTED ? innermost() : tag.id;
  const bool returns = isForeign && holdsHtml(tag);
  open_.push_back({.kind = returns ? &kHtmlInForeign : kind,
                   .name = kind == &kOther ? tag.name : std::string(),
                   .effect = effect,
                   .hiding = effect.in(outside),
                   .isBlock = effect.isBlock.value_or(kind->isBlock()),
                   .listed = listed,
                   .isForeign = isForeign && !returns});
  Element& opened = open_.back();
  if (opened.isBlock) addBox(opened.hiding);
  setDirection(opened, open_.size() > 1 ? *(&opened - 1) : body_, tag);
}

void BrowserPage::setDirection(Element& element, const Element& outer, const HtmlTag& tag) {
  const bool isTurned = (tag.turn.turned & outer.selectors) != 0;
  const bool isSaidSo = tag.direction.empty() ? outer.isRightToLeft : equalNoCase(tag.direction, "rtl");
  // The order that an element forces on its letters doesn't reach into the blocks inside of it.
  const bool goesOn = outer.isBackward && !element.isBlock;
  element.isRightToLeft = element.effect.isRightToLeft.value_or(isTurned || isSaidSo);
  const bool isOverridden = element.effect.overridesDirection.value_or(isTurned || tag.id == HTML_BDO);
  element.isBackward = isOverridden ? element.isRightToLeft : goesOn;
  element.selectors = outer.selectors | tag.turn.opens;
}

void BrowserPage::turnBody(const html_turn& turn) {
  body_.isBackward |= (turn.turned & body_.selectors) != 0;
  body_.selectors |= turn.opens;
}

// ---- End tags

void BrowserPage::close(const HtmlTag& tag) {
  const Kind* kind = kindOf(tag);
  const auto isNamed = [&](const Element& element) { return element.name == tag.name; };
  if (isForeign() || find(&kHtmlInForeign, 0) == open_.size()) {
    if (const size_t place = findInside(SPECIAL, isNamed); place > 0) return closeAt(place);
    while (kind == kParagraph && isForeign()) open_.pop_back();
  }
  if (kind == kForm) hasForm_ = false;
  if (kind->is(FORMATTING)) return closeFormatting(kind);
  if (kind->is(HEADING)) return closeAt(find(HEADING, BORDER));
  if (kind->level > 0 || kind == kTable) return closeAt(find(kind, TABLE));
  const size_t place =
      kind == &kOther ? findInside(SPECIAL, isNamed) : find(kind, kind->is(SPECIAL) ? BORDER : SPECIAL);
  // "</br>" and "</p>" begin a new line even where they end nothing.
  if (kind == kLineBreak || (kind == kParagraph && place == 0)) addBox(hiding());
  closeAt(place);
}

void BrowserPage::closeFormatting(const Kind* kind) {
  const size_t place = find(kind, BORDER);
  if (place == 0) return;
  open_[place - 1].effect = {};
  const size_t block = find(SPECIAL, 0);
  if (block < place) return closeAt(place);
  // Only text styles around the blocks stay open with them.
  closeAt(block + 1);
  const auto goes = [](const Element& element) { return !element.kind->is(SPECIAL | FORMATTING); };
  const auto behind = open_.erase(open_.begin() + static_cast<ptrdiff_t>(place) - 1);
  open_.erase(std::remove_if(behind, open_.end(), goes), open_.end());
  for (size_t i = place; i <= open_.size(); ++i)
    open_[i - 1].hiding = open_[i - 1].effect.in(hidingAround(i));
}

void BrowserPage::closeAt(size_t place) {
  if (place == 0 || place > open_.size()) return;
  // A text style that is cut off goes on behind the end, but not beyond a cell.
  uint8_t undone = 0;
  for (size_t i = place - 1; i < open_.size() && !open_[i].kind->is(BORDER); ++i)
    if (open_[i].kind->is(FORMATTING)) undone |= open_[i].effect.ends;
  for (size_t i = place - 1; i < open_.size(); ++i)
    if (open_[i].isBlock) addBox(open_[i].hiding);
  open_.erase(open_.begin() + static_cast<ptrdiff_t>(place) - 1, open_.end());
  if (undone == 0) return;
  undone |= undone >> 2;  // also in the element that hides the text, see html_hiding
  for (Element& element : open_) element.hiding &= static_cast<uint8_t>(~undone);
  root_ &= static_cast<uint8_t>(~undone);
}

}  // namespace Quellex
