// Which text of a page a browser shows. It keeps the stack of open elements of the HTML standard, as far
// as that matters to what hides text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "engine/zendo/html/html_page.h"
#include "engine/zendo/html/html_style.h"

namespace Quellex {

class BrowserPage {
 public:
  // Not for what is read as text alone: titles, scripts and their like.
  void open(const HtmlTag& tag);
  void close(const HtmlTag& tag);
  void noteText() { hasContent_ = true; }

  // Boxes that the last tag began or ended, each on lines of its own, and what hides all of them.
  struct Boxes {
    size_t count = 0;
    uint8_t hiding = 0xFF;
  };
  Boxes takeBoxes() { return std::exchange(boxes_, {}); }

  bool isInHead() const { return !hasContent_; }

  // Why text that comes now is not seen, see html_hiding.
  uint8_t hiding() const;
  // And what this tag, which holds no text, would show there.
  uint8_t hidingOf(const HtmlTag& tag) const;
  // In SVG and MathML titles, scripts and their like hold tags.
  bool isForeign() const { return !open_.empty() && open_.back().isForeign; }
  // A style sheet stands in one of them.
  bool isForeignStyle() const { return isForeign() && open_.back().name == "style"; }
  // Its letters are shown from right to left, whatever they are.
  bool isBackward() const { return innermostElement().isBackward; }
  // By a style sheet. The body may have no tag.
  void turnBody(const html_turn& turn);
  // 0 without an open tag.
  int innermost() const { return open_.empty() ? 0 : open_.back().listed; }

  struct Kind;  // of elements

 private:
  struct Element {
    const Kind* kind = nullptr;
    std::string name;  // of a tag without a kind of its own
    html_effect effect;
    uint8_t hiding = 0;  // of its text
    bool isBlock = false;
    bool isRightToLeft = false;
    bool isBackward = false;
    uint32_t selectors = html_turn::kAnywhere;  // that count inside
    int listed = 0;                             // number of the innermost tag that HTML 4.01 lists
    bool isForeign = false;
  };

  // Places count from 1; 0 is none.
  size_t find(const Kind* kind, int borders) const;
  // One with any of these traits.
  size_t find(int traits, int borders) const;
  template <class IsWanted>
  size_t findInside(int borders, IsWanted isWanted) const;
  bool isInTable() const;
  const Element& innermostElement() const { return open_.empty() ? body_ : open_.back(); }
  uint8_t hidingAround(size_t place) const { return place > 1 ? open_[place - 2].hiding : root_; }

  bool enterTable(const Kind* part);
  bool endImplied(const Kind* kind);
  void push(const HtmlTag& tag, const Kind* kind, bool isForeign);
  static void setDirection(Element& element, const Element& outer, const HtmlTag& tag);
  void closeFormatting(const Kind* kind);
  // Closes the element there and all that is open inside of it.
  void closeAt(size_t place);
  void addBox(uint8_t hiding) {
    ++boxes_.count;
    boxes_.hiding &= hiding;
  }

  std::vector<Element> open_;
  Boxes boxes_;
  uint8_t root_ = HTML_SEEN;  // what hides all of the page
  Element body_;
  bool hasContent_ = false;
  bool hasForm_ = false;
  bool isFrameset_ = false;
  bool isScaled_ = false;  // from somewhere on
  bool isTooDeep_ = false;
};

}  // namespace Quellex
