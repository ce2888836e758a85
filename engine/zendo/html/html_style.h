// What a style attribute does to the text inside of its element: nothing, or it hides it.
#pragma once

#include <cstdint>
#include <string_view>

namespace Quellex {

// Reasons why text is not seen, together in one number.
enum html_hiding : uint8_t {
  HTML_SEEN = 0,
  HTML_NOT_DISPLAYED = 1,  // nothing inside of the element is seen
  HTML_INVISIBLE = 2,      // until an element inside of it is visible again
  HTML_TINY = 4,           // until one has a size that can be read
};

// The hiding inside of an element with this style, when `outside` holds around it. A style that
// could mean something else to a browser hides nothing: no text may be lost that a person sees.
uint8_t html_hiding_of(std::string_view style, uint8_t outside);

}  // namespace Quellex
