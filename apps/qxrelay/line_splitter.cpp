/*
 * Hands out a line as a view into the input when it lies there whole; only a line that spans calls
 * is copied into kept_.
 */
#include "apps/qxrelay/line_splitter.h"

#include <algorithm>
#include <utility>

namespace Quellex {

std::optional<LinePiece> LineSplitter::next(std::string_view& input) {
  if (std::exchange(delivered_, false)) kept_.clear();

  // What is kept counts too: after 16'383 bytes room is 1, which fills the piece.
  const size_t room = std::min(kLongestPiece - kept_.size(), input.size());
  const size_t lineFeed = input.substr(0, room).find('\n');
  const bool ends = lineFeed != std::string_view::npos;
  const size_t length = ends ? lineFeed + 1 : room;

  LinePiece piece{.text = input.substr(0, length), .begins = !withinLine_, .ends = ends};
  input.remove_prefix(length);
  if (!kept_.empty() || (!ends && length < kLongestPiece)) {
    kept_ += piece.text;
    if (!ends && kept_.size() < kLongestPiece) return std::nullopt;
    piece.text = kept_;
    delivered_ = true;
  }
  withinLine_ = !ends;
  return piece;
}

}  // namespace Quellex
