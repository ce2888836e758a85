#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace Quellex {

// Text whose lines were broken for the way (RFC 3676, with DelSp=yes): a line that ends in a blank goes on in
// the next one, and neither the blank nor the marks of quoted text there belong to it. Even words may be cut
// so.
class FlowedText {
 public:
  // Joins the lines of the next piece. The result may begin with a blank that waited at the end of the last
  // one.
  std::string join(std::string_view text);

 private:
  bool goesOn_ = false;   // the line before ended in a blank
  bool inQuotes_ = true;  // at the marks that a line starts with
  size_t quotes_ = 0;     // marks of quoted text in front of this line
  size_t quotesBefore_ = 0;
  size_t signature_ = 0;  // how much of "-- " the line has so far; behind that, it never goes on
  bool blankWaits_ = false;
};

}  // namespace Quellex
