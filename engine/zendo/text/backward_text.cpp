/*
 * Turns runs of backward text round. read() copies plain text and gathers an open run in run_,
 * across calls if need be; end() turns that run and resets the state, at the last end mark, at a
 * line end or when the caller has no more text.
 */
#include "engine/zendo/text/backward_text.h"

#include <algorithm>
#include <utility>

#include "engine/zendo/text/utf8.h"

namespace Quellex {

std::string BackwardText::read(std::string_view piece) {
  constexpr std::string_view kStarts[] = {kMark, "\u202A", "\u202B", "\u202D"};
  constexpr std::string_view kEnd = "\u202C";
  std::string text;
  while (!piece.empty()) {
    // Outside a run only kMark opens one; the other starts merely nest inside. So depth_ is at
    // least 1 when an end mark is counted, and never drops below 0.
    if (depth_ == 0) {
      const size_t plain = std::min(piece.find(kMark), piece.size());
      text += piece.substr(0, plain);
      piece.remove_prefix(plain);
      if (piece.empty()) break;
    }
    const bool isStart =
        std::ranges::any_of(kStarts, [piece](std::string_view mark) { return piece.starts_with(mark); });
    const bool isEnd = piece.starts_with(kEnd), isLineEnd = piece[0] == '\n';
    if (isStart) ++depth_;
    if (isEnd) --depth_;
    if (!isStart && !isEnd && !isLineEnd) run_ += piece[0];
    if (depth_ == 0 || isLineEnd) text += end();
    if (isLineEnd) text += '\n';
    // All these marks take three bytes, as kMark does.
    piece.remove_prefix(isStart || isEnd ? kMark.size() : 1);
  }
  return text;
}

std::string BackwardText::end() {
  constexpr std::string_view kBrackets = "()[]{}<>";  // they face the other way
  depth_ = 0;
  const std::string run = std::exchange(run_, {});
  // Hebrew and Arabic read so anyhow.
  const auto isRightToLeft = [](char c) { return c >= '\xD6' && c <= '\xDF'; };  // of two bytes the first
  // Each such letter has two bytes, so a quarter of the bytes means about half of the run.
  if (std::ranges::count_if(run, isRightToLeft) > std::ssize(run) / 4) return run;
  std::string text;
  for (std::string_view rest = run; !rest.empty();) {
    const std::string_view character = rest.substr(0, std::max<size_t>(zendo_utf8_char_length(rest), 1));
    const size_t bracket = kBrackets.find(character);
    // Mark and character go in with their bytes reversed, and the final reverse restores them:
    // "cba" gives a, b, c, each with the mark behind it.
    text.append(kMark.rbegin(), kMark.rend());
    if (bracket != kBrackets.npos)
      text += kBrackets[bracket ^ 1];
    else
      text.append(character.rbegin(), character.rend());
    rest.remove_prefix(character.size());
  }
  std::ranges::reverse(text);
  return text;
}

}  // namespace Quellex
