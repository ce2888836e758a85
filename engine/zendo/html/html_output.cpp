#include "engine/zendo/html/html_output.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/text/shown_text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {

void HtmlOutput::reset() {
  begin_ = readable_ = end_ = nextRun_ = line_ = 0;
  runs_.clear();
  boxes_.clear();
  isLineRead_ = false;
  readTag_ = 0;
  last_ = Put::TEXT;
  before_ = '\n';
}

void HtmlOutput::rewind() {
  if (readable_ > 0) before_ = text_[readable_ - 1];
  memmove(text_, text_ + readable_, end_ - readable_);
  end_ -= readable_;
  isLineRead_ |= line_ < readable_;
  line_ -= std::min(line_, readable_);
  letters_ -= std::min(letters_, readable_);
  runs_.erase(runs_.begin(), runs_.begin() + static_cast<ptrdiff_t>(nextRun_));
  for (Run& run : runs_) run.begin -= readable_;
  begin_ = readable_ = nextRun_ = 0;
}

// ---- Letters in boxes

// All that is seen of the line so far: one letter or sign, or else a blank. Nothing when there is more.
std::optional<std::string> HtmlOutput::letterAlone() const {
  constexpr size_t kLongest = 24;
  if (isLineRead_ || end_ - line_ > kLongest) return {};
  std::string line(text_ + line_, end_ - line_);
  line.resize(zendo_show_text(line.data(), line.size(), zendo_shown::LETTERS));
  const std::string_view seen = trimmed(line);
  size_t letter = 0;
  if (!seen.empty()) zendo_read_char(seen, letter);
  if (letter < seen.size()) return {};
  return std::string(seen.empty() ? " " : seen);
}

void HtmlOutput::release(bool isAll) {
  const bool isLastLetter = isAll && !boxes_.empty() && end_ > line_ && letterAlone();
  if (isLastLetter) endLine(1);
  if (isAll || !letterAlone()) {
    joinLetters();
    if (isLastLetter) cut(end_ - 1);  // of a line that nothing ended
    readable_ = end_;
  } else {
    readable_ = boxes_.empty() ? line_ : letters_;
  }
}

void HtmlOutput::endLine(size_t boxes) {
  constexpr size_t kMostLetters = 400;
  if (end_ == line_ && !isLineRead_) {
    if (!boxes_.empty()) boxes_.back() += boxes;
    return;
  }
  const auto letter = letterAlone();
  if (letter && boxes_.size() == kMostLetters) joinLetters(true);
  // A blank only parts letters, so none begins with it.
  if (letter && (*letter != " " || !boxes_.empty())) {
    if (boxes_.empty()) letters_ = line_;
    boxes_.push_back(boxes);
    cut(line_ + letter->copy(text_ + line_, letter->size()));
  } else {
    joinLetters();
  }
  append("\n", Put::LINE_FEED);
  line_ = end_;
  isLineRead_ = false;
}

void HtmlOutput::cut(size_t end) {
  end_ = end;
  for (Run& run : runs_) run.begin = std::min(run.begin, end);
}

// Where more boxes than usual are between two letters, or a blank, a word ends. A line without a letter only
// adds some.
void HtmlOutput::joinLetters(bool goesOn) {
  constexpr ptrdiff_t kFewest = 4;
  const std::vector<size_t> boxes = std::exchange(boxes_, {});
  std::string_view lines(text_ + letters_, boxes.empty() ? 0 : line_ - letters_);
  const auto isWordLetter = [](char c) { return isLetter(c) || static_cast<uint8_t>(c) >= 0xC3; };
  if (std::ranges::count_if(lines, isWordLetter) < kFewest) return;

  std::vector<std::pair<std::string, size_t>> letters;
  for (const size_t behind : boxes) {
    const std::string_view letter = lines.substr(0, lines.find('\n'));
    lines.remove_prefix(letter.size() + 1);
    if (letter == " ")
      letters.back().second += 2 * behind + 1;  // it counts half a box itself
    else
      letters.emplace_back(letter, 2 * behind);
  }
  std::vector<size_t> gaps;
  for (const auto& [letter, behind] : letters) gaps.push_back(behind);
  gaps.pop_back();  // nothing follows the last one
  // Fewer are only where punctuation stands outside of them.
  const auto usual = gaps.begin() + static_cast<ptrdiff_t>(gaps.size() / 4);
  std::ranges::nth_element(gaps, usual);
  std::string words;
  for (const auto& [letter, behind] : letters) {
    words += letter;
    if (behind > *usual) words += ' ';
  }
  if (!goesOn) words = std::string(trimmed(words)) + '\n';
  char* const to = text_ + letters_ + words.copy(text_ + letters_, words.size());

  const size_t gone = static_cast<size_t>(text_ + line_ - to);
  memmove(to, text_ + line_, end_ - line_);
  line_ -= gone;
  end_ -= gone;
  for (Run& run : runs_)
    if (run.begin > letters_) run.begin = std::max(letters_, run.begin - std::min(gone, run.begin));
}

// ---- Text

void HtmlOutput::putCharacter(char32_t character) {
  end_ += zendo_unichar_to_utf8(character, text_ + end_, room());
  last_ = Put::TEXT;
}

size_t HtmlOutput::putAsFits(std::string_view text, zendo_converter_handle& converter) {
  if (!converter.converts()) {
    text = text.substr(0, room());
    text.remove_suffix(zendo_utf8_unfinished(text));
    append(text, Put::TEXT);
    return text.size();
  }
  size_t consumed = 0, written = 0;
  const int result = zendo_iconv_decode(converter, text, text_ + end_, room(), consumed, written);
  end_ += written;
  if (consumed == text.size()) end_ += zendo_iconv_finish(converter, text_ + end_, room());
  last_ = Put::TEXT;
  if (result != ZENDO_DECODE_NEED_INPUT) return consumed;
  // Half a character is nothing, but half an escape is text, as one is that nobody knows.
  const std::string_view cut = text.substr(consumed);
  if (cut.starts_with('\x1B')) {
    if (cut.size() > room()) return consumed;
    append(cut, Put::TEXT);
  }
  return text.size();
}

size_t HtmlOutput::read(char* output, size_t room) {
  while (nextRun_ < runs_.size() && runs_[nextRun_].begin == begin_) readTag_ = runs_[nextRun_++].tag;
  const std::string_view run(
      text_ + begin_, std::min(nextRun_ < runs_.size() ? runs_[nextRun_].begin : end_, readable_) - begin_);
  size_t length = std::min(room, run.size());
  if (length < run.size()) length -= zendo_utf8_unfinished(run.substr(0, length));
  begin_ += run.copy(output, length);
  return length;
}

}  // namespace Quellex
