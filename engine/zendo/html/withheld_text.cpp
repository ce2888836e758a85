#include "engine/zendo/html/withheld_text.h"

#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {

bool WithheldText::endSheet() {
  if (sheet_.empty()) return false;
  html_read_sheet(sheet_, sheets_);
  sheet_.clear();
  return true;
}

void WithheldText::addTextOf(std::string_view style) {
  html_sheet own;
  html_read_sheet(style, own);
  sheets_.text += own.text;
}

bool WithheldText::showsAttribute(std::string_view name) const {
  return !sheets_.attributes.empty() && sheets_.attributes.contains(lowered(name));
}

void WithheldText::add(std::string_view text, uint8_t reasons) {
  constexpr size_t kMost = usualOrSmall(1 << 20, 200);
  if (text_.size() + text.size() > kMost) return;
  text_ += text;
  if (runs_.empty() || runs_.back().reasons != reasons) runs_.push_back({reasons, 0});
  runs_.back().end = text_.size();
}

void WithheldText::divide(std::string& seen, std::string& hidden) {
  endSheet();
  size_t start = 0;
  for (const Run& run : runs_) {
    // Text that its tag hides, such as that of a template, may be seen where a style sheet shows hidden
    // things.
    const int styles = run.reasons & ~HTML_BY_ITS_TAG;
    const bool mayBeSeen = styles == run.reasons || (sheets_.undone & HTML_IS_HIDDEN) != 0;
    const bool isSeen = mayBeSeen && believed(static_cast<uint8_t>(styles)) == HTML_SEEN;
    if (!isSeen || seen.empty()) seen += ' ';  // what was left out parts words
    (isSeen ? seen : hidden).append(text_, start, run.end - start);
    start = run.end;
  }
  // A style sheet that adds less text only adds ornaments, such as bullets and quotes.
  constexpr size_t kShortestText = 20;
  if (sheets_.text.size() >= kShortestText) seen.append(" ").append(sheets_.text);
}

}  // namespace Quellex
