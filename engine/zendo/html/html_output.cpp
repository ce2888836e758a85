#include "engine/zendo/html/html_output.h"

#include <algorithm>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/zendo/text/shown_text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {

void HtmlOutput::reset() {
  text_.cut(0);
  begin_ = readable_ = nextRun_ = line_ = 0;
  runs_.clear();
  boxes_.clear();
  isLineRead_ = false;
  readTag_ = 0;
  last_ = Put::TEXT;
  before_ = '\n';
}

void HtmlOutput::rewind() {
  if (readable_ > 0) before_ = text_.text()[readable_ - 1];
  text_.erase(0, readable_);
  isLineRead_ |= line_ < readable_;
  line_ -= std::min(line_, readable_);
  letters_ -= std::min(letters_, readable_);
  runs_.erase(runs_.begin(), runs_.begin() + static_cast<ptrdiff_t>(nextRun_));
  for (Run& run : runs_) run.begin -= readable_;
  begin_ = readable_ = nextRun_ = 0;
}

// ---- Letters in boxes

// The one letter or sign that people see in the line so far, or a blank when they see none. Nothing when they
// see more.
std::optional<std::string> HtmlOutput::letterAlone() const {
  constexpr size_t kLongest = 24;
  if (isLineRead_ || text_.size() - line_ > kLongest) return {};
  std::string line(text_.text().substr(line_));
  line.resize(zendo_show_text(line.data(), line.size(), zendo_shown::LETTERS));
  const std::string_view seen = trimmed(line);
  size_t letter = 0;
  if (!seen.empty()) zendo_read_char(seen, letter);
  // The beginning of a letter that comes in pieces is held back with it.
  if (letter < seen.size() && zendo_utf8_unfinished(seen) < seen.size()) return {};
  return std::string(seen.empty() ? " " : seen);
}

void HtmlOutput::release(bool isAll) {
  const bool isLastLetter = isAll && !boxes_.empty() && text_.size() > line_ && letterAlone();
  if (isLastLetter) endLine(1);
  if (isAll || !letterAlone()) {
    joinLetters();
    if (isLastLetter) cut(text_.size() - 1);  // nothing ended this line, so it gets no line feed
    readable_ = text_.size();
  } else {
    readable_ = boxes_.empty() ? line_ : letters_;
  }
}

void HtmlOutput::endLine(size_t boxes) {
  constexpr size_t kMostLetters = usualOrSmall(400, 5);
  if (text_.size() == line_ && !isLineRead_) {
    if (!boxes_.empty()) boxes_.back() += boxes;
    return;
  }
  const auto letter = letterAlone();
  if (letter && boxes_.size() == kMostLetters) joinLetters(true);
  // A line without a letter only parts the letters around it, so no word begins with one.
  if (letter && (*letter != " " || !boxes_.empty())) {
    if (boxes_.empty()) letters_ = line_;
    boxes_.push_back(boxes);
    cut(line_ + letter->copy(text_.begin() + line_, text_.size() - line_));
  } else {
    joinLetters();
  }
  append("\n", Put::LINE_FEED);
  line_ = text_.size();
  isLineRead_ = false;
}

void HtmlOutput::cut(size_t end) {
  text_.cut(end);
  for (Run& run : runs_) run.begin = std::min(run.begin, end);
}

// Joins the letters that stand in lines of their own to words. A word ends where the gap between two letters
// is wider than usual: more boxes begin or end there, or a blank stands there, too. With `goesOn` the last
// word may go on in the next line.
void HtmlOutput::joinLetters(bool goesOn) {
  constexpr ptrdiff_t kFewest = 4;
  if (boxes_.empty()) return;
  const std::vector<size_t> boxes = std::exchange(boxes_, {});
  std::string_view lines = text_.text().substr(letters_, line_ - letters_);
  const auto isWordLetter = [](char c) { return isLetter(c) || static_cast<uint8_t>(c) >= 0xC3; };
  if (std::ranges::count_if(lines, isWordLetter) < kFewest) return;

  std::vector<std::pair<std::string, size_t>> letters;
  for (const size_t behind : boxes) {
    const std::string_view letter = lines.substr(0, lines.find('\n'));
    lines.remove_prefix(std::min(letter.size() + 1, lines.size()));
    if (letter == " ")
      letters.back().second += 2 * behind + 1;  // the blank itself counts as half a box
    else
      letters.emplace_back(letter, 2 * behind);
  }
  std::vector<size_t> gaps;
  for (const auto& [letter, behind] : letters) gaps.push_back(behind);
  gaps.pop_back();  // no letter follows the last one
  // Few gaps are narrower than the usual one: only those at punctuation that stands outside of the boxes.
  const auto usual = gaps.begin() + static_cast<ptrdiff_t>(gaps.size() / 4);
  std::ranges::nth_element(gaps, usual);
  std::string words;
  for (const auto& [letter, behind] : letters) {
    words += letter;
    if (behind > *usual) words += ' ';
  }
  if (!goesOn) words = std::string(trimmed(words)) + '\n';
  // The words fit there, for they are no longer than the lines were.
  const size_t end = letters_ + words.copy(text_.begin() + letters_, line_ - letters_);
  const size_t gone = line_ - end;
  text_.erase(end, gone);
  line_ = end;
  for (Run& run : runs_)
    if (run.begin > letters_) run.begin = std::max(letters_, run.begin - std::min(gone, run.begin));
}

// ---- Text

void HtmlOutput::putCharacter(char32_t character) {
  char form[4];
  append({form, zendo_unichar_to_utf8(character, form, sizeof form)}, Put::TEXT);
}

size_t HtmlOutput::putAsFits(std::string_view text, zendo_converter_handle& converter) {
  if (!converter.converts()) {
    last_ = Put::TEXT;
    return text_.appendCharacters(text);
  }
  size_t consumed = 0;
  const int result = zendo_iconv_decode(converter, text, consumed, text_);
  if (consumed == text.size()) zendo_iconv_finish(converter, text_);
  last_ = Put::TEXT;
  if (result != ZENDO_DECODE_NEED_INPUT) return consumed;
  // A character that is cut off at the end is dropped. An escape that is cut off is text, as is one that
  // nobody knows.
  const std::string_view cut = text.substr(consumed);
  if (cut.starts_with('\x1B')) {
    if (cut.size() > room()) return consumed;
    append(cut, Put::TEXT);
  }
  return text.size();
}

void HtmlOutput::read(TextRoom& output) {
  while (nextRun_ < runs_.size() && runs_[nextRun_].begin == begin_) readTag_ = runs_[nextRun_++].tag;
  const size_t end = std::min(nextRun_ < runs_.size() ? runs_[nextRun_].begin : text_.size(), readable_);
  begin_ += output.appendCharacters(text_.text().substr(begin_, end - begin_));
}

}  // namespace Quellex
