#pragma once

#include <cstdint>
#include <limits>
#include <string_view>

#include "apps/qxrelay/line_splitter.h"

namespace Quellex {

// Finds where new fields can stand in a header so that everybody sees them.
//
// Servers and mail programs don't agree on odd lines: one takes them for fields, the next for the beginning
// of the text. So new fields go before the first field that has such a line, and end like the mail's first
// line.
class MarksPlace {
 public:
  // A piece of a line as the receiver will read it, and where it stands in the header. The last line is the
  // one that ends the header.
  void read(const LinePiece& piece, uint64_t position);

  // Where the first field with an odd line begins. Without one it lies behind every position.
  uint64_t position() const { return position_; }
  std::string_view lineEnd() const { return lineEnd_.empty() ? "\r\n" : lineEnd_; }
  // The mail begins with a blank, which servers take for the beginning of the text: so the marks are a header
  // of their own.
  bool needsEmptyLine() const { return needsEmptyLine_; }

 private:
  uint64_t position_ = std::numeric_limits<uint64_t>::max();
  std::string_view lineEnd_;
  bool needsEmptyLine_ = false;

  uint64_t fieldStart_ = 0;
  char last_ = '\n';  // the byte that was read last
  char beforeLast_ = '\r';
};

}  // namespace Quellex
