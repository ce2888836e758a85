#include "engine/zendo/text/backward_text.h"

#include <algorithm>
#include <utility>

#include "engine/zendo/text/utf8.h"

namespace Quellex {

std::string BackwardText::read(std::string_view piece) {
  constexpr std::string_view kOtherStarts[] = {"\u202A", "\u202B", "\u202D"};
  constexpr std::string_view kEnd = "\u202C";
  constexpr std::string_view kBrackets = "()[]{}<>";
  std::string text;
  std::string run;  // of this piece
  while (!piece.empty()) {
    if (depth_ == 0) {
      const std::string_view plain = piece.substr(0, piece.find(kMark));
      text += plain;
      piece.remove_prefix(plain.size());
      if (piece.empty()) break;
    }
    const std::string_view character = piece.substr(0, std::max<size_t>(zendo_utf8_char_length(piece), 1));
    piece.remove_prefix(character.size());
    if (character == kMark || std::ranges::count(kOtherStarts, character) > 0) {
      ++depth_;
    } else if (character == kEnd) {
      --depth_;
    } else if (character == "\n") {
      depth_ = 0;
    } else if (const size_t bracket = kBrackets.find(character); bracket != kBrackets.npos) {
      run += kBrackets[bracket ^ 1];
    } else {
      run.append(character.rbegin(), character.rend());
    }
    if (depth_ > 0) continue;
    run_ += std::exchange(run, {});
    text += end();
    if (character == "\n") text += '\n';
  }
  run_ += run;
  return text;
}

std::string BackwardText::end() {
  depth_ = 0;
  std::string text = std::exchange(run_, {});
  std::ranges::reverse(text);
  return text;
}

}  // namespace Quellex
