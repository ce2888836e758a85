/*
 * Checks a header piece by piece for lines that readers could take differently, and keeps the
 * start of the earliest field that has one. Bytes are compared across pieces through last_ and
 * beforeLast_.
 */
#include "apps/qxrelay/marks_place.h"

#include <algorithm>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

// Servers cut lines that are much longer. What is left of such a name has no colon.
constexpr size_t kLongestName = usualOrSmall(900, 40);

bool beginsWithName(std::string_view line) {
  const std::string_view name = line.substr(0, line.find(':'));
  const auto fits = [](char c) { return c > ' ' && c <= '~'; };
  // Without a colon the name is the whole line, which the size comparison rejects.
  return !name.empty() && name.size() <= kLongestName && name.size() < line.size() &&
         std::ranges::all_of(name, fits);
}

}  // namespace

void MarksPlace::read(const LinePiece& piece, uint64_t position) {
  bool odd = false;
  if (piece.begins) {
    const bool isFirst = lineEnd_.empty();
    const bool isEmpty = piece.text == "\r\n" || piece.text == "\n";
    const bool continues = isBlankOrTab(piece.text.front());
    // A line that begins with a blank leaves fieldStart_ alone, so an odd second line of Cc puts
    // the marks before Cc itself.
    if (isFirst || isEmpty || !isSpace(piece.text.front())) fieldStart_ = position;
    if (isFirst) needsEmptyLine_ = continues;
    odd = continues ? isFirst : !beginsWithName(piece.text);
  }
  for (const char c : piece.text) {
    odd = odd || c == '\0' || (last_ == '\r' && c != '\n');
    beforeLast_ = std::exchange(last_, c);
  }
  if (piece.ends) {
    const std::string_view lineEnd = beforeLast_ == '\r' ? "\r\n" : "\n";
    if (lineEnd_.empty()) lineEnd_ = lineEnd;
    odd = odd || lineEnd != lineEnd_;
  }
  if (odd) position_ = std::min(position_, fieldStart_);
}

}  // namespace Quellex
