// Reads HTML as browsers show it.
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/html/browser_page.h"
#include "engine/zendo/html/html_scanner_base.h"
#include "engine/zendo/html/withheld_text.h"
#include "engine/zendo/text/disguised_words.h"

namespace Quellex {
namespace {

// Browsers take all other characters as part of a name.
constexpr CharacterSet kEndsTagName(" \t\r\n\f/>");
constexpr CharacterSet kEndsAttributeName(" \t\r\n\f/>=");
constexpr CharacterSet kEndsShifted("\x1B\n");

// Elements in which browsers read no tags, but text alone, up to their end.
struct RawText {
  enum Use { SHOWN, STYLE, SCRIPT, HIDDEN, REPLACED };

  std::string_view name;
  Use use = HIDDEN;
  std::string_view end = "</";  // what the end tag begins with
};
constexpr RawText kRawTexts[] = {{"iframe", RawText::REPLACED},
                                 {"noembed", RawText::REPLACED},
                                 {"noframes"},
                                 {"plaintext", RawText::SHOWN, {}},
                                 {"script", RawText::SCRIPT},
                                 {"style", RawText::STYLE},
                                 {"textarea", RawText::SHOWN},
                                 {"title"},
                                 {"xmp", RawText::SHOWN}};
constexpr RawText kCharacters = {{}, RawText::SHOWN, "]]>"};  // in SVG and MathML

// Values of attributes that are shown as text.
struct ShownValue {
  std::string_view tag, attribute;
};
constexpr ShownValue kShownValues[] = {{"img", "alt"},
                                       {"input", "alt"},
                                       {"input", "value"},
                                       {"input", "placeholder"},
                                       {"textarea", "placeholder"},
                                       {"option", "label"},
                                       {"optgroup", "label"}};
// Types of inputs that don't show their value as text.
constexpr std::string_view kWithoutValue[] = {"checkbox", "color", "file", "hidden",
                                              "password", "radio", "range"};

struct BrowserScanner final : html_scanner {
  BrowserScanner(zendo_charsets& sets, zendo_text_client& listener)
      : html_scanner(sets, listener, HtmlReading::BROWSERS) {}

  void forgetPage() {
    page = {};
    rawText = nullptr;
    withheld = {};
    isGivenBack = isBackward = isBehindTag = false;
    plain = escaped = 0;
  }
  void forgetPages() override {
    forgetPage();
    frames.clear();
  }
  void noteText() override { page.noteText(); }
  int innermost() const override { return page.innermost(); }
  bool isCode() const override { return rawText != nullptr; }

  // ---- Outside of tags

  Step readPage() override {
    if (plain > 0) return readPlain();
    if (escaped > 0 || (!rawText && usesShifts() && leavesAscii(zendo_shift_at(rest()))))
      return readEscaped();
    if (rawText) return rawText->end.starts_with('<') ? readRawText() : readUnmarked();
    if (input[begin] != '<') return readRunFrom(0);
    if (rest().size() < 9 && canGrow()) return Step::NEED_INPUT;
    const std::string_view behind = rest().substr(1);
    const bool isEnd = behind.size() > 1 && behind[0] == '/';
    const char first = behind.empty() ? ' ' : behind[isEnd];
    if (isLetter(first)) return startShownTag(isEnd);
    if (page.isForeign() && behind.starts_with("![CDATA[")) {
      rawText = &kCharacters;
      skip(9);
      return Step::GO_ON;
    }
    if (!isEnd && (first == '!' || first == '?')) return readMarkup();
    if (isEnd) {
      skip(2);
      state = State::DECLARATION;
      return Step::GO_ON;
    }
    return readRunFrom(1);
  }

  Step readPlain() {
    const size_t before = rest().size();
    const Step step = readText(std::min(plain, before));
    plain -= before - rest().size();
    return step;
  }

  bool usesShifts() const { return converter.converts() && converter.charset().starts_with("ISO-2022-JP"); }
  static bool leavesAscii(zendo_shift shift) {
    return shift == zendo_shift::KANJI || shift == zendo_shift::KATAKANA;
  }

  // Reads text up to the next tag, or shift to Japanese characters, that begins at `from` or later.
  Step readRunFrom(size_t from) {
    const std::string_view run = rest().substr(0, rest().find('<', from));
    for (size_t escape = findEscape(run, from); escape != run.npos; escape = findEscape(run, escape + 1)) {
      const zendo_shift shift = zendo_shift_at(rest().substr(escape));
      if (leavesAscii(shift) || (shift == zendo_shift::CUT && canGrow()))
        return escape > 0 ? readRun(escape) : Step::NEED_INPUT;
    }
    return readRun(run.size());
  }
  size_t findEscape(std::string_view run, size_t from) const {
    return usesShifts() ? run.find('\x1B', from) : run.npos;
  }

  // Reads Japanese characters behind a shift. Up to the shift back to ASCII or the end of the line their
  // bytes may look like markup, but are none.
  Step readEscaped() {
    for (size_t end = ZENDO_SHIFT_LENGTH; escaped == 0; ++end) {
      end += kEndsShifted.countOut(rest().substr(end));
      const zendo_shift shift = zendo_shift_at(rest().substr(end));
      if (shift == zendo_shift::CUT && canGrow()) return Step::NEED_INPUT;
      if (shift == zendo_shift::CUT) escaped = rest().size();
      if (shift == zendo_shift::ASCII) escaped = end + ZENDO_SHIFT_LENGTH;  // the converter needs the shift
      if (shift == zendo_shift::NONE && rest()[end] == '\n') escaped = end + 1;
    }
    const bool isHidden = hidingReasons() != 0;
    if (!isHidden && output.room() < 8) return event(HTML_TOK_FULL);
    const size_t taken = isHidden ? escaped : putText(rest().substr(0, escaped));
    skip(taken);
    escaped -= taken;
    return Step::GO_ON;
  }

  // Puts a text in front of the input. It is read next, as text, whatever it holds.
  void putBack(std::string_view text) {
    if (begin < text.size()) {
      const size_t missing = text.size() - begin;
      input.insert(input.begin(), missing, ' ');
      begin += missing;
      inputEnd += missing;
    }
    begin -= text.size();
    std::ranges::copy(text, input.begin() + static_cast<ptrdiff_t>(begin));
    plain += text.size();
  }

  Step startShownTag(bool isEnd) {
    tag.isEnd = isEnd;
    skip(isEnd ? 2 : 1);
    state = State::TAG_NAME;
    return Step::GO_ON;
  }

  // Reads the next `length` bytes as text. What a style hides is withheld.
  Step readRun(size_t length) {
    if (page.isForeignStyle()) {
      cleanValue(rest().substr(0, length));
      withheld.addSheet(clean);
    } else if (const uint8_t reasons = hidingReasons()) {
      withheld.add(rest().substr(0, length), reasons);
    } else {
      if (output.room() < 8) return event(HTML_TOK_FULL);
      if (std::exchange(isBackward, page.isBackward()) != isBackward)
        output.putCharacter(isBackward ? U'\u202E' : U'\u202C');
      const bool isInWord = output.isInWord() && (HtmlOutput::isInWord(input[begin]) || input[begin] == '&');
      if (std::exchange(isBehindTag, false) && isInWord) output.putCharacter(ZENDO_TAG_IN_WORD);
      return readText(length);
    }
    skip(length);
    return Step::GO_ON;
  }

  bool turnsLetters() const { return !withheld.turned().empty(); }  // a style sheet
  uint8_t hidingReasons() const { return withheld.believed(page.hiding()); }

  // Text that a style hid, but that may be seen after all, is read last: only now all style sheets are known.
  Step endPage() override {
    if (isGivenBack) return frames.empty() ? event(HTML_TOK_END) : startFrame();
    isGivenBack = true;
    rawText = nullptr;
    inComment = false;
    abandonTag();
    std::string seen, hidden;
    withheld.divide(seen, hidden);
    countHidden(hidden);
    putBack(seen);
    return Step::GO_ON;
  }

  // Begins a page that an "iframe" brought along. Tags that other pages left open don't concern it.
  Step startFrame() {
    if (output.room() == 0) return event(HTML_TOK_FULL);
    const std::string text = std::move(frames.back());
    frames.pop_back();
    forgetPage();
    output.endLine(1);
    putBack(text);
    plain = 0;
    return Step::GO_ON;
  }

  // ---- Text alone

  // Reads text alone that no end tag ends: that of "plaintext", and of CDATA in SVG and MathML.
  Step readUnmarked() {
    const size_t end = rawText->end.empty() ? rest().npos : rest().find(rawText->end);
    if (end == 0) {
      skip(rawText->end.size());
      rawText = nullptr;
      return Step::GO_ON;
    }
    if (end != rest().npos || !canGrow()) return readRun(std::min(end, rest().size()));
    const size_t length = rest().find_last_not_of(']') + 1;  // the end may have begun
    return length > 0 ? readRun(length) : Step::NEED_INPUT;
  }

  Step readRawText() {
    if (rest().size() < 12 && canGrow()) return Step::NEED_INPUT;
    const bool atMark = input[begin] == '<';
    if (atMark && isTag(rest(), "</", rawText->name) && scriptDepth < 2) {
      rawText = nullptr;
      return startShownTag(true);
    }
    size_t length = atMark + std::min(rest().substr(atMark).find('<'), rest().size() - atMark);
    if (length == rest().size() && canGrow()) length = rest().find_last_not_of('-') + 1;  // maybe of "-->"
    if (length == 0) return Step::NEED_INPUT;
    const std::string_view run = rest().substr(0, length);
    const size_t start = begin;
    const bool holdsLinks = atMark && rawText->use != RawText::STYLE;
    if (!isRawShown && !holdsLinks) skip(length);
    const Step step = isRawShown ? readRun(length) : holdsLinks ? startTag() : Step::GO_ON;
    // What was not taken comes again.
    if (rawText->use == RawText::STYLE) withheld.addSheet(run.substr(0, begin - start));
    if (rawText->use == RawText::SCRIPT && begin > start) noteScript(run);
    return step;
  }

  static bool isTag(std::string_view text, std::string_view opening, std::string_view name) {
    const size_t length = opening.size() + name.size();
    return text.size() > length && text.starts_with(opening) &&
           startsWithNoCase(text.substr(opening.size()), name) && kEndsTagName(text[length]);
  }

  // Behind "<!--" a script may hold another one with its end tag.
  void noteScript(std::string_view run) {
    if (scriptDepth == 0 && run.starts_with("<!--")) scriptDepth = 1;
    if (scriptDepth == 1 && isTag(run, "<", "script"))
      scriptDepth = 2;
    else if (scriptDepth == 2 && isTag(run, "</", "script"))
      scriptDepth = 1;
    if (run.find("-->", run.starts_with('<') ? 2 : 0) != run.npos) scriptDepth = 0;
  }

  // ---- Tags

  size_t tagNameLength() const override { return kEndsTagName.countOut(rest()); }
  size_t attributeNameLength() const override { return 1 + kEndsAttributeName.countOut(rest().substr(1)); }
  bool isTagName() override {
    mayShowValue = tag.id == HTML_IMG || tag.id == HTML_INPUT || tag.id == HTML_OPTION ||
                   tag.id == HTML_OPTGROUP || tag.id == HTML_TEXTAREA;
    shown.clear();
    type.clear();
    frame.clear();
    return true;
  }
  Step endInTagName() override { return skipTo(std::string_view::npos, 0); }

  void noteAttribute(std::string_view name) override {
    const auto is = [name](std::string_view known) {
      return name.size() == known.size() && equalNoCase(name, known);
    };
    tag.isHidden |= is("hidden") || is("popover");
    tag.isOpen |= (tag.name == "dialog" && is("open")) || (tag.name == "template" && is("shadowrootmode"));
    tag.hasFont |= is("size") || is("color") || is("face");
    inStyle = is("style");
    kept = nullptr;
    const auto isShown = [&](const ShownValue& value) {
      return value.tag == tag.name && is(value.attribute);
    };
    if (is("dir")) kept = &tag.direction;
    if (turnsLetters()) tag.attributes.append(" ").append(name);
    if (tag.id == HTML_INPUT && is("type")) kept = &type;
    if (tag.id == HTML_IFRAME && is("srcdoc")) kept = &frame;
    // Browsers show a placeholder only where there is no value.
    const bool isTextShown =
        (mayShowValue && std::ranges::any_of(kShownValues, isShown)) || withheld.showsAttribute(name);
    if (!isTextShown || (is("placeholder") && !shown.empty())) return;
    kept = &shown;
    isPlaceholder = is("placeholder");
  }
  html_attribute attributeNamed(std::string_view name) override {
    if (equalNoCase(name, "formaction")) return HTML_ATTR_ACTION;
    if (equalNoCase(name, "xlink:href")) return HTML_ATTR_HREF;
    return html_attribute_by_name(name);
  }

  Step readOtherValue(size_t start, char opening) override {
    if ((!inStyle && !kept && !turnsLetters()) || isOutsidePage()) return endValue(start, opening);
    const size_t length = valueLength(rest().substr(start), opening, true);
    if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
    const std::string_view value = rest().substr(start, length);
    if (kept) *kept = value;
    if (turnsLetters()) tag.attributes.append(" ").append(value);
    // Of several styles the first counts.
    if (inStyle && !tag.style) html_read_value(value, HtmlReading::BROWSERS_VALUE, tag.style.emplace());
    return endValue(start + length, opening);
  }

  // Reads the value that the tag shows, with blanks around it. A value in the middle of a word would break
  // it, and is read at the end of the page.
  void showValue() {
    if (!frame.empty() && withheld.believed(page.hidingOf(tag)) == HTML_SEEN) {
      cleanValue(frame);
      frames.push_back(clean);
    }
    if (tag.id == HTML_LI && tag.style) withheld.addTextOf(*tag.style);
    const bool isHint = isPlaceholder && equalNoCase(type, "password");
    const auto isType = [&](std::string_view known) { return equalNoCase(type, known); };
    if (shown.empty() || (!isHint && std::ranges::any_of(kWithoutValue, isType))) return;
    shown = " " + shown + " ";
    const uint8_t reasons = withheld.believed(page.hidingOf(tag)) & static_cast<uint8_t>(~HTML_IN_SELECT);
    reasons != 0 || output.isInWord() ? withheld.add(shown, reasons) : putBack(shown);
  }

  // Takes out what browsers pass over in an address, and adds the scheme where it leaves that to the page.
  void completeLink(std::string& link) override {
    std::erase_if(link, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    const auto isSeen = [](char c) { return static_cast<uint8_t>(c) > ' '; };
    link.erase(std::find_if(link.rbegin(), link.rend(), isSeen).base(), link.end());
    link.erase(link.begin(), std::ranges::find_if(link, isSeen));
    if (link.find_first_not_of("/\\") > 1 && link.size() > 1) link.insert(0, "http:");
    if (tag.id == HTML_LINK) withheld.addSheet("@import " + link);
  }

  bool changesPage() const override { return !isOutsidePage(); }
  void changePage() override {
    if (withheld.endSheet()) page.turnBody(withheld.turned().of("html body"));
    if (turnsLetters()) tag.turn = withheld.turned().of(tag.name + tag.attributes);
    tag.isEnd ? page.close(tag) : openTag();
    isBehindTag = true;
    if (const BrowserPage::Boxes boxes = page.takeBoxes(); boxes.count > 0) {
      const uint8_t reasons = withheld.believed(boxes.hiding);
      if (reasons != 0) withheld.add("\n", reasons);
      if (!html_has_no_box(reasons)) {
        output.endLine(boxes.count);
        isBackward = false;  // each line begins afresh
      }
    }
    showValue();
  }

  void openTag() {
    const auto found = std::ranges::find(kRawTexts, tag.name, &RawText::name);
    if (found != std::end(kRawTexts) && !page.isForeign()) {
      rawText = found;
      scriptDepth = 0;
      isRawShown = found->use == RawText::SHOWN || (found->use != RawText::REPLACED && isShownByStyle());
      if (!isRawShown) return;
    }
    page.open(tag);
  }

  // In the body a style of its own shows even the text of a title or script.
  bool isShownByStyle() const {
    return tag.style && !page.isInHead() && html_effect_of(*tag.style, true).adds == HTML_SEEN;
  }

  BrowserPage page;
  const RawText* rawText = nullptr;  // that is being read
  bool isRawShown = false;
  int scriptDepth = 0;  // see noteScript
  WithheldText withheld;
  bool isGivenBack = false;  // the page is over, and what is read now was withheld
  bool isBackward = false;   // the text that was put last
  bool isBehindTag = false;  // a tag came, and no text since
  size_t plain = 0;          // so many bytes of the input were put back, see putBack
  size_t escaped = 0;        // so many are Japanese characters, see readEscaped

  bool inStyle = false;         // the attribute is a style
  std::string* kept = nullptr;  // where the value of the attribute goes
  bool mayShowValue = false;    // the tag may have one of kShownValues
  std::string shown;            // a value of the tag that is shown
  bool isPlaceholder = false;   // that value is one
  std::string type;             // of an input
  std::string frame;            // the page that an iframe brings along
  std::vector<std::string> frames;
};

}  // namespace

html_scanner_ptr makeBrowserScanner(zendo_charsets& charsets, zendo_text_client& client) {
  return html_scanner_ptr(new BrowserScanner(charsets, client));
}

}  // namespace Quellex
