// Which tags of a page are open, and what that makes of its text.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/zendo/html/html_grammar.h"
#include "engine/zendo/html/html_style.h"

namespace Quellex {

// What a tag says, from its "<" to its ">".
struct HtmlTag {
  int id = HTML_NO_TAG;
  bool isEnd = false;
  bool isEmpty = false;   // "/" stands before its ">"
  bool isHidden = false;  // by the attribute of that name
  std::optional<std::string> style;
};

class HtmlPage {
 public:
  enum class Mode {
    HEAD,  // text would start the body
    TEXT,
    HIDDEN,  // by the kind of the tag, whatever its style
  };

  // A new page. asBrowsers: see zendo_hidden_text_callback.
  void start(bool asBrowsers);

  void open(const HtmlTag& tag);
  void close(int tag);
  // Text or a body begins, also inside of an open head.
  void startBody();
  void noteText() { textSeen_ |= section_ != Section::HEAD; }

  Mode mode() const { return mode_; }
  // 0 without an open tag.
  int innermost() const { return open_.empty() ? 0 : open_.back().tag; }
  bool isCode() const { return innermost() == HTML_SCRIPT || innermost() == HTML_STYLE; }
  // Whether a style hides the text here.
  bool isHiding() const { return hiding() != HTML_SEEN; }

 private:
  enum class Section { OUTSIDE, HEAD, BODY };
  struct OpenTag {
    uint8_t tag;
    uint8_t hiding;  // html_hiding, with what hides the tags around it
  };

  uint8_t hiding() const { return open_.empty() ? uint8_t{HTML_SEEN} : open_.back().hiding; }
  uint8_t hidingIn(const HtmlTag& tag) const;
  Mode modeIn(int tag) const;
  void endImplied(int tag);
  bool enter(const HtmlTag& tag);
  bool isStray(int tag);
  void returnTo(int tag);
  void popDownTo(int tag);

  bool asBrowsers_ = false;
  Mode mode_ = Mode::HEAD;
  Section section_ = Section::OUTSIDE;
  std::vector<OpenTag> open_;
  bool htmlSeen_ = false, headSeen_ = false, bodySeen_ = false, textSeen_ = false;
  // Start tags that come again are counted, to pass over their end tags.
  int extraHtmls_ = 0, extraHeads_ = 0, extraBodies_ = 0;
};

}  // namespace Quellex
