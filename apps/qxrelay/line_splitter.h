#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/limit.h"

namespace Quellex {

// A line of a mail protocol with its line feed, or a part of one that is too long to wait for.
struct LinePiece {
  std::string_view text;
  bool begins = true;  // false: goes on with the line of the piece before
  bool ends = true;    // false: more of this line follows
};

// Cuts a stream of bytes into lines, however the bytes arrive.
class LineSplitter {
 public:
  // Longer lines come in pieces, so that no peer can make us hold more. Commands, replies and
  // nearly all header lines are far shorter.
  static constexpr size_t kLongestPiece = usualOrSmall(16'384, 64);

  // Takes the next piece off the input. Nothing when the input ends within a line: its beginning
  // is then kept for the next call. The piece's text is good until then.
  std::optional<LinePiece> next(std::string_view& input);

  // The beginning of a line that never ended, for when no more input comes.
  std::string_view rest() const { return delivered_ ? std::string_view() : std::string_view(kept_); }

 private:
  std::string kept_;
  bool delivered_ = false;  // kept_ is the last piece's text and can go
  bool withinLine_ = false;
};

}  // namespace Quellex
