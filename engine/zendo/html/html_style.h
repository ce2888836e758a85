// What styles do to the text inside of an element: nothing, or they hide it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/text.h"
#include "engine/zendo/html/turned_elements.h"

namespace Quellex {

// Reasons why text is not seen, together in one number.
enum html_hiding : uint8_t {
  HTML_SEEN = 0,
  HTML_NOT_DISPLAYED = 1,  // nothing inside of the element is seen
  HTML_IS_HIDDEN = 2,      // the same by an attribute, which any style sheet outdoes
  HTML_INVISIBLE = 4,
  HTML_TINY = 8,
  // An element further out is invisible or tiny. What is inside may be visible, or have a size, again.
  HTML_IN_INVISIBLE = 16,
  HTML_IN_TINY = 32,
  HTML_IN_SELECT = 64,    // only its options are seen
  HTML_BY_ITS_TAG = 128,  // by nature, such as a template
};

// Whether browsers make no box of an element that is hidden so: then nothing inside begins a new line.
constexpr bool html_has_no_box(uint8_t reasons) {
  return (reasons & (HTML_NOT_DISPLAYED | HTML_IS_HIDDEN | HTML_BY_ITS_TAG)) != 0;
}

// What an element makes of the hiding around it.
struct html_effect {
  uint8_t ends = 0;
  uint8_t adds = 0;
  bool isScaled = false;                   // sizes inside of it are not what they say
  std::optional<bool> overridesDirection;  // of all its letters
  std::optional<bool> isRightToLeft;
  std::optional<bool> isBlock;  // whether it begins and ends a line; else its tag decides

  uint8_t in(uint8_t outside) const {
    constexpr uint8_t kOwn = HTML_INVISIBLE | HTML_TINY;
    static_assert(HTML_IN_INVISIBLE == HTML_INVISIBLE << 2 && HTML_IN_TINY == HTML_TINY << 2);
    const int inherited = (outside & ~kOwn) | (outside & kOwn) << 2;
    return static_cast<uint8_t>((inherited & ~ends) | adds);
  }
};

// What the attributes "style" and "hidden" do. A style that could mean something else to a browser hides
// nothing: no text may be lost that a person sees.
html_effect html_effect_of(std::string_view style, bool isHidden);

// What the style sheets of a page do to it. Only rules that turn letters count for the elements that they
// name. Any other counts for the whole page, so that no text is lost that a person may see.
struct html_sheet {
  uint8_t undone = 0;  // the reasons for hiding that they may undo
  TurnedElements turned;
  std::string text;    // what they show themselves, such as "x" for "content: 'x'"
  TextSet attributes;  // names of those whose values they show, in lower case
};
// Adds what this sheet does.
void html_read_sheet(std::string_view sheet, html_sheet& all);

}  // namespace Quellex
