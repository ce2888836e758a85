#include "engine/zendo/html/withheld_text.h"

#include "engine/zendo/html/html_style.h"

namespace Quellex {

void WithheldText::endSheet() {
  if (sheet_.empty()) return;
  undone_ |= html_undone_by(sheet_);
  sheet_.clear();
}

void WithheldText::add(std::string_view text, uint8_t reasons) {
  constexpr size_t kMost = 1 << 20;
  if (text_.size() + text.size() > kMost) return;
  text_ += text;
  if (runs_.empty() || runs_.back().reasons != reasons) runs_.push_back({reasons, 0});
  runs_.back().end = text_.size();
}

void WithheldText::divide(std::string& seen, std::string& hidden) {
  endSheet();
  size_t start = 0;
  for (const Run& run : runs_) {
    // What isn't seen for its tag may be, too, where a style sheet shows something.
    const int styles = run.reasons & ~HTML_BY_ITS_TAG;
    const bool mayBeSeen = styles == run.reasons || (undone_ & HTML_IS_HIDDEN) != 0;
    const bool isSeen = mayBeSeen && believed(static_cast<uint8_t>(styles)) == HTML_SEEN;
    if (!isSeen || seen.empty()) seen += ' ';  // no word goes on there
    (isSeen ? seen : hidden).append(text_, start, run.end - start);
    start = run.end;
  }
}

}  // namespace Quellex
