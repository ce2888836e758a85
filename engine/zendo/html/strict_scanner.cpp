// Reads HTML by the letter of HTML 4.01.
#include <utility>

#include "engine/zendo/html/html_scanner_base.h"

namespace Quellex {
namespace {

constexpr CharacterSet kInTagName = CharacterSet(":").addLetters().addDigits();
constexpr CharacterSet kInAttributeName = CharacterSet(":-_.").addLetters().addDigits();

struct StrictScanner final : html_scanner {
  StrictScanner(zendo_charsets& sets, zendo_text_client& listener)
      : html_scanner(sets, listener, HtmlReading::STRICT) {}

  void forgetPages() override { page.start(); }
  void noteText() override { page.noteText(); }
  int innermost() const override { return page.innermost(); }
  bool isCode() const override { return page.isCode(); }

  Step readPage() override {
    if (input[begin] == '<') return readMarkup();
    using Mode = HtmlPage::Mode;
    const size_t length = std::min(rest().find('<'), rest().size());
    switch (page.mode()) {
      case Mode::HIDDEN:
        skip(length);
        return Step::GO_ON;
      case Mode::HEAD:
        skip(kHtmlBlank.countIn(rest()));
        if (begin < inputEnd && input[begin] != '<') page.startBody();
        return Step::GO_ON;
      case Mode::TEXT:
        break;
    }
    return readText(length);
  }

  size_t tagNameLength() const override { return kInTagName.countIn(rest()); }
  size_t attributeNameLength() const override { return kInAttributeName.countIn(rest()); }
  // A name that HTML 4.01 doesn't list may be a word behind a stray "<". With a blank in front it surely is.
  bool isTagName() override { return tag.id != HTML_UNLISTED || !std::exchange(uncertainTag, true); }
  Step endInTagName() override { return abandonTag(); }

  // Reads the value of an attribute such as "alt" as text, with blanks that set it off from what stands
  // around it. Values of unlisted attributes are passed over.
  Step readOtherValue(size_t start, char opening) override {
    if (attribute == HTML_ATTR_OTHER) return endValue(start, opening);
    const size_t length = valueLength(rest().substr(start), opening, !isOutsidePage());
    if (start + length == rest().size() && canGrow()) return Step::NEED_INPUT;
    if (!isOutsidePage()) {
      if (output.room() < std::min(3 * length + 2, HtmlOutput::CAPACITY)) return event(HTML_TOK_FULL);
      cleanValue(rest().substr(start, length));
      std::ranges::replace_if(clean, kHtmlBlank, ' ');
      output.putSpace();
      putText(std::string_view(clean).substr(0, HtmlOutput::CAPACITY - 2));
      if (output.room() > 0) output.putSpace();
    }
    return endValue(start + length, opening);
  }

  // No tag in a comment counts for the page, and of those in a script only its own end tag does.
  bool changesPage() const override {
    return page.isCode() ? tag.isEnd && tag.id == page.innermost() : !inComment;
  }
  void changePage() override {
    if (html_breaks_text(tag.id)) output.putLineFeed();
    inComment = false;  // a script may have left a comment open
    tag.isEnd ? page.close(tag.id) : page.open(tag);
  }

  HtmlPage page;
};

}  // namespace

html_scanner_ptr makeStrictScanner(zendo_charsets& charsets, zendo_text_client& client) {
  return html_scanner_ptr(new StrictScanner(charsets, client));
}

}  // namespace Quellex
