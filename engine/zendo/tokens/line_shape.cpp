#include "engine/zendo/tokens/line_shape.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {

void LineShape::reset() {
  for (std::string& text : texts_) text.clear();
  gaps_ = {};
  column_ = 0;
  blanks_ = 0;
  firstLine_ = true;
  lineEmpty_ = true;
  broken_ = false;
}

bool LineShape::see(std::string_view token) {
  if (token.empty()) return false;
  char c = token[0];
  bool blank = isBlankOrTab(c);
  if (token.size() > 1 || !(isLetter(c) || isDigit(c) || c == '\n' || blank)) return breakLine();
  if (c == '\n') return newline();
  if (broken_ || column_ >= COLUMNS) return false;
  if (!blank) return letter(c);
  if (column_ == 0) column_ = 1;
  ++(firstLine_ ? gaps_[column_] : blanks_);
  return false;
}

bool LineShape::newline() {
  bool ends = broken_ || lineEmpty_;
  firstLine_ = ends;
  lineEmpty_ = true;
  column_ = 0;
  blanks_ = 0;
  broken_ = false;
  return ends && report();
}

// On later lines the letter must stand where the first line had its columns; a
// missing letter counts as one blank.
bool LineShape::letter(char c) {
  lineEmpty_ = false;
  if (!firstLine_ && column_ >= 1 && blanks_ != gaps_[column_]) {
    if (blanks_ < gaps_[column_]) return breakLine();
    int width = gaps_[column_] + 1;
    while (width < blanks_ && column_ < COLUMNS) width += gaps_[++column_] + 1;
    if (width != blanks_) return breakLine();
  }
  if (column_ < COLUMNS && texts_[column_].size() < kLongest) texts_[column_] += c;
  ++column_;
  blanks_ = 0;
  return false;
}

bool LineShape::breakLine() {
  if (broken_) return false;
  broken_ = true;
  return report();
}

bool LineShape::report() {
  bool found =
      std::any_of(texts_.begin(), texts_.end(), [](const std::string& text) { return text.size() > 3; });
  if (found) texts_.swap(taken_);
  for (std::string& text : texts_) text.clear();
  gaps_ = {};
  return found;
}

const LineShape::Columns& LineShape::take() { return taken_; }

}  // namespace Quellex
