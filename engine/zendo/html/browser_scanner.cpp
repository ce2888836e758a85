// Reads HTML as browsers show it.
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/html/browser_page.h"
#include "engine/zendo/html/html_scanner_base.h"
#include "engine/zendo/html/withheld_text.h"

namespace Quellex {
namespace {

// Nearly everything belongs to a name.
constexpr CharacterSet kEndsTagName(" \t\r\n\f/>");
constexpr CharacterSet kEndsAttributeName(" \t\r\n\f/>=");

// What is read as text alone, up to its end.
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

struct BrowserScanner final : html_scanner {
  BrowserScanner(zendo_charsets& sets, zendo_text_client& listener)
      : html_scanner(sets, listener, HtmlReading::BROWSERS) {}

  void forgetPage() override {
    page = {};
    rawText = nullptr;
    withheld = {};
    isGivenBack = false;
  }
  void noteText() override { page.noteText(); }
  int innermost() const override { return page.innermost(); }
  bool isCode() const override { return rawText != nullptr; }

  // ---- Outside of tags

  Step readPage() override {
    if (isGivenBack) return readText(rest().size());
    if (rawText) return rawText->end.starts_with('<') ? readRawText() : readUnmarked();
    if (input[begin] != '<') return readRun(std::min(rest().find('<'), rest().size()));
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
    return readRun(1 + std::min(behind.find('<'), behind.size()));
  }

  Step startShownTag(bool isEnd) {
    tag.isEnd = isEnd;
    skip(isEnd ? 2 : 1);
    state = State::TAG_NAME;
    return Step::GO_ON;
  }

  // So much of what is there is text, unless a style hides it.
  Step readRun(size_t length) {
    if (page.isForeignStyle()) {
      cleanValue(rest().substr(0, length));
      withheld.addSheet(clean);
    } else if (const uint8_t reasons = hidingReasons()) {
      withheld.add(rest().substr(0, length), reasons);
    } else {
      return readText(length);
    }
    skip(length);
    return Step::GO_ON;
  }

  uint8_t hidingReasons() const { return withheld.believed(page.hiding()); }

  // What was hidden and may be seen after all is read last.
  Step endPage() override {
    if (isGivenBack) return event(HTML_TOK_END);
    isGivenBack = true;
    rawText = nullptr;
    inComment = false;
    abandonTag();
    std::string seen, hidden;
    withheld.divide(seen, hidden);
    countHidden(hidden);
    begin = 0;
    inputEnd = seen.size();
    input.resize(std::max(input.size(), inputEnd));
    std::ranges::copy(seen, input.begin());
    return Step::GO_ON;
  }

  // ---- Text alone

  // Without a tag that ends it.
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
    if (atMark && isTag("</", rawText->name) && scriptDepth < 2) {
      rawText = nullptr;
      return startShownTag(true);
    }
    const size_t length = atMark + std::min(rest().substr(atMark).find('<'), rest().size() - atMark);
    if (rawText->use == RawText::STYLE) withheld.addSheet(rest().substr(0, length));
    if (rawText->use == RawText::SCRIPT) noteScript(rest().substr(0, length));
    if (isRawShown) return readRun(length);
    if (atMark && rawText->use != RawText::STYLE) return startTag();  // for its links
    skip(length);
    return Step::GO_ON;
  }

  bool isTag(std::string_view opening, std::string_view name) const {
    const size_t length = opening.size() + name.size();
    return rest().size() > length && rest().starts_with(opening) &&
           startsWithNoCase(rest().substr(opening.size()), name) && kEndsTagName(rest()[length]);
  }

  // Behind "<!--" a script may hold another one with its end tag.
  void noteScript(std::string_view run) {
    if (scriptDepth == 0 && run.starts_with("<!--")) scriptDepth = 1;
    if (scriptDepth == 1 && isTag("<", "script"))
      scriptDepth = 2;
    else if (scriptDepth == 2 && isTag("</", "script"))
      scriptDepth = 1;
    if (run.find("-->", run.starts_with('<') ? 2 : 0) != run.npos) scriptDepth = 0;
  }

  // ---- Tags

  size_t tagNameLength() const override { return kEndsTagName.countOut(rest()); }
  size_t attributeNameLength() const override { return 1 + kEndsAttributeName.countOut(rest().substr(1)); }
  bool isTagName() override { return true; }
  Step endInTagName() override { return skipTo(std::string_view::npos, 0); }

  void noteAttribute(std::string_view name) override {
    const auto is = [name](std::string_view known) {
      return name.size() == known.size() && equalNoCase(name, known);
    };
    tag.isHidden |= is("hidden");
    tag.isOpen |= is("open");
    tag.hasFont |= is("size") || is("color") || is("face");
    inStyle = is("style");
  }
  html_attribute attributeNamed(std::string_view name) override {
    if (equalNoCase(name, "formaction")) return HTML_ATTR_ACTION;
    if (equalNoCase(name, "xlink:href")) return HTML_ATTR_HREF;
    return html_attribute_by_name(name);
  }

  Step readOtherValue(size_t start, char opening) override {
    const bool isShown = attribute != HTML_ATTR_OTHER && !isOutsidePage();
    if (!inStyle && attribute == HTML_ATTR_OTHER) return endValue(start, opening);
    const size_t length = valueLength(rest().substr(start), opening, inStyle || isShown);
    if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
    const std::string_view value = rest().substr(start, length);
    const bool isLost = opening && start + length == rest().size();  // its quote is missing
    if (inStyle) {
      // Of several styles the first counts.
      if (!tag.style) html_read_value(value, HtmlReading::BROWSERS_VALUE, tag.style.emplace());
    } else if (isShown && !isLost) {
      if (output.isPending() && output.room() < 3 * length + 2) return event(HTML_TOK_FULL);
      putValue(value);
    }
    return endValue(start + length, opening);
  }

  // Text that people may see, set off from what stands around it.
  void putValue(std::string_view value) {
    if (const uint8_t reasons = hidingReasons()) return withheld.add(" " + std::string(value) + " ", reasons);
    cleanValue(value);
    std::ranges::replace_if(clean, kHtmlBlank, ' ');
    output.putSpace();
    putText(std::string_view(clean).substr(0, HtmlOutput::CAPACITY - 2), true);
    if (output.room() > 0) output.putSpace();
  }

  // Without what browsers don't see in an address, and with the scheme that it leaves to the page.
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
    withheld.endSheet();
    tag.isEnd ? page.close(tag) : openTag();
    const BrowserPage::Boxes boxes = page.takeBoxes();
    if (boxes.count == 0) return;
    const uint8_t reasons = withheld.believed(boxes.hiding);
    if (reasons != 0) withheld.add("\n", reasons);
    if (!html_has_no_box(reasons)) output.endLine(boxes.count);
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
  bool inStyle = false;      // the attribute is a style
};

}  // namespace

html_scanner_ptr makeBrowserScanner(zendo_charsets& charsets, zendo_text_client& client) {
  return html_scanner_ptr(new BrowserScanner(charsets, client));
}

}  // namespace Quellex
