// Which tags of a page are open, and what that makes of its text by the rules of HTML 4.01.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/zendo/html/html_grammar.h"

namespace Quellex {

// What the selectors of TurnedElements say of an element. Each selector has a bit, since one such as ".x p"
// turns a "p" only inside of an element that opens the way for it.
struct html_turn {
  static constexpr uint32_t kAnywhere = 1;  // one bit for all selectors that count everywhere

  uint32_t turned = 0;  // the selectors that turn this element's letters, where they count
  uint32_t opens = 0;   // the selectors that count for what stands inside of it
};

// What a tag says, from its "<" to its ">".
struct HtmlTag {
  int id = HTML_NO_TAG;
  bool isEnd = false;
  bool isEmpty = false;  // "/" stands before its ">"
  // Only for BrowserPage.
  std::string name;        // in lower case
  bool isHidden = false;   // by an attribute
  bool isOpen = false;     // an attribute shows the content of a dialog or template
  bool hasFont = false;    // a size, a color or a face
  std::string direction;   // "rtl": from right to left
  std::string attributes;  // the words in them, each behind a blank; only while a style sheet turns letters
  std::optional<std::string> style;
  html_turn turn;
};

class HtmlPage {
 public:
  enum class Mode {
    HEAD,  // text would start the body
    TEXT,
    HIDDEN,  // by the kind of the tag
  };

  // A new page.
  void start();

  void open(const HtmlTag& tag);
  void close(int tag);
  // Text or a body begins, also inside of an open head.
  void startBody();
  void noteText() { textSeen_ |= section_ != Section::HEAD; }

  Mode mode() const { return mode_; }
  // The tag that was opened last and is still open; 0 without one.
  int innermost() const { return open_.empty() ? 0 : open_.back(); }
  bool isCode() const { return innermost() == HTML_SCRIPT || innermost() == HTML_STYLE; }

 private:
  enum class Section { OUTSIDE, HEAD, BODY };

  Mode modeIn(int tag) const { return html_shows_text(tag) ? Mode::TEXT : Mode::HIDDEN; }
  bool enter(const HtmlTag& tag);
  bool isStray(int tag);
  void returnTo(int tag);
  void popDownTo(int tag);

  Mode mode_ = Mode::HEAD;
  Section section_ = Section::OUTSIDE;
  std::vector<uint8_t> open_;
  bool htmlSeen_ = false, headSeen_ = false, bodySeen_ = false, textSeen_ = false;
  // Start tags that come again are counted, to pass over their end tags.
  int extraHtmls_ = 0, extraHeads_ = 0, extraBodies_ = 0;
};

}  // namespace Quellex
