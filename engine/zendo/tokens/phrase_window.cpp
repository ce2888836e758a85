/*
 * Sets the limits of a phrase window, and cuts off its first word while keeping the word ends in
 * step.
 */
#include "engine/zendo/tokens/phrase_window.h"

#include <algorithm>

namespace Quellex {

void PhraseWindow::configure(int min, int max) {
  min_ = static_cast<size_t>(std::max(min, 2));
  max_ = static_cast<size_t>(std::max(max, 0));
  text_.reserve(kRoom);
  ends_.reserve(std::min(max_, kRoom));
  clear();
}

void PhraseWindow::removeFirst() {
  // The blank behind the word goes too, unless no other word follows.
  size_t cut = ends_.size() > 1 ? ends_[0] + 1 : ends_[0];
  text_.erase(0, cut);
  ends_.erase(ends_.begin());
  for (size_t& end : ends_) end -= cut;
}

}  // namespace Quellex
