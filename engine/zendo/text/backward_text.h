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
  // As it reads, with the mark, which nobody sees, behind each character that was turned round: the words are
  // disguised. A run that goes on waits for its end.
  std::string read(std::string_view piece);
  // What waits, for the text is over.
  std::string end();

 private:
  static constexpr std::string_view kMark = "\u202E";

  std::string run_;  // that is open, as written
  int depth_ = 0;    // of marks in it that have an end of their own
};

}  // namespace Quellex
