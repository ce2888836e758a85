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
  // A start tag. Elements that hold text alone and don't show it, such as titles and scripts, are left out.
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
  // Why what this tag itself shows, such as the value of an input, is not seen there.
  uint8_t hidingOf(const HtmlTag& tag) const;
  // Whether the innermost element is one of SVG or MathML: there titles, scripts and their like hold tags.
  bool isForeign() const { return !open_.empty() && open_.back().isForeign; }
  // Whether that element is a style sheet.
  bool isForeignStyle() const { return isForeign() && open_.back().name == "style"; }
  // Whether text that comes now is shown from right to left, whatever its letters are.
  bool isBackward() const { return innermostElement().isBackward; }
  // Turns the letters of the body as a style sheet says, for a page may have no tag of a body.
  void turnBody(const html_turn& turn);
  // The innermost open tag that HTML 4.01 lists; 0 without one.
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
    uint32_t selectors = html_turn::kAnywhere;  // those that count inside, see html_turn
    int listed = 0;                             // number of the innermost tag that HTML 4.01 lists
    bool isForeign = false;
  };

  // Where the innermost open element of this kind stands, as far as the next border. Places count from 1; 0
  // is none.
  size_t find(const Kind* kind, int borders) const;
  // The same for one with any of these traits.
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
  bool isScaled_ = false;  // a style has scaled text, so no size is surely tiny any more
  bool isTooDeep_ = false;
};

}  // namespace Quellex
