// Text that is written backwards, and shown so that it reads as usual: from U+202E to U+202C or the end
// of the line.
#pragma once

#include <string>
#include <string_view>

namespace Quellex {

class BackwardText {
 public:
  // False: this piece of the text reads as it is written. Nearly all do.
  bool concerns(std::string_view piece) const { return depth_ > 0 || piece.find(kMark) != piece.npos; }
  // The piece as people read it. Behind each character that was turned round stands the mark, which nobody
  // sees, so that the words count as disguised. A run that goes on behind the piece waits for its end.
  std::string read(std::string_view piece);
  // The run that still waits when the text is over.
  std::string end();

 private:
  static constexpr std::string_view kMark = "\u202E";

  std::string run_;  // the run that is open, as written
  int depth_ = 0;    // how many marks are open there: each has an end of its own
};

}  // namespace Quellex
