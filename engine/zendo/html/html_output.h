// The text of a page on its way out, as UTF-8. It is put in word by word, and read in runs that stand in one
// tag each.
//
// Some pages put each letter of a word in a box of its own, such as a cell of a table. Such letters are put
// together to the words that people see.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/zendo/mime/charset.h"
#include "engine/zendo/text/text_room.h"

namespace Quellex {

class HtmlOutput {
 public:
  static constexpr size_t CAPACITY = usualOrSmall(4096, 64);

  // Forgets all text, for a new page.
  void reset();
  // Frees the room of the text that was read. Call it only when none is pending.
  void rewind();

  size_t room() const { return text_.room(); }
  bool isPending() const { return begin_ < readable_; }
  bool isBetweenWords() const { return last_ != Put::TEXT; }
  // Whether the text ends in a letter or digit, so that a letter put next would belong to the same word.
  bool isInWord() const { return isInWord(text_.size() > 0 ? text_.text().back() : before_); }
  static bool isInWord(char c) { return isLetter(c) || isDigit(c) || static_cast<uint8_t>(c) >= 0x80; }
  // Lets the text be read that was put so far. A line of a single letter is held back, for the next lines may
  // make a word of it; with `isAll` nothing is.
  void release(bool isAll);

  // The text that is put next stands in this tag.
  void setTag(int tag) {
    if (tag != (runs_.empty() ? readTag_ : runs_.back().tag)) runs_.push_back({text_.size(), tag});
  }
  // These put a blank or a line feed, unless the same was put just before. As with all that is put, what has
  // no room is lost.
  void putSpace() {
    if (last_ != Put::SPACE) append(" ", Put::SPACE);
  }
  void putLineFeed() {
    if (last_ != Put::LINE_FEED) append("\n", Put::LINE_FEED);
  }
  // Ends the line. The more boxes begin or end here, the wider the gap that people see.
  void endLine(size_t boxes);
  void putCharacter(char32_t character);
  // Returns how much of the text was taken. A converter has to get each word whole, for it drops a character
  // that is cut off at the end.
  size_t putText(std::string_view text, zendo_converter_handle& converter) {
    if (converter.converts() || text.size() > room()) return putAsFits(text, converter);
    append(text, Put::TEXT);
    return text.size();
  }

  // Reads whole characters of the next run; nothing when none waits.
  void read(TextRoom& output);
  // The tag in which the text stands that was read last.
  int readTag() const { return readTag_; }

 private:
  enum class Put { TEXT, SPACE, LINE_FEED };
  struct Run {
    size_t begin;
    int tag;
  };

  void append(std::string_view text, Put kind) {
    text_.append(text);
    last_ = kind;
  }
  size_t putAsFits(std::string_view text, zendo_converter_handle& converter);
  std::optional<std::string> letterAlone() const;
  void joinLetters(bool goesOn = false);
  void cut(size_t end);

  const std::unique_ptr<char[]> place_{new char[CAPACITY]};
  TextRoom text_{place_.get(), CAPACITY};
  size_t begin_ = 0, readable_ = 0;
  Put last_ = Put::TEXT;
  std::vector<Run> runs_;
  size_t nextRun_ = 0;
  int readTag_ = 0;

  char before_ = '\n';         // the last character that was read and removed
  size_t line_ = 0;            // where the line begins that is being put
  bool isLineRead_ = false;    // whether the beginning of that line was read already
  size_t letters_ = 0;         // where the lines with a single letter each begin, which stand in front of it
  std::vector<size_t> boxes_;  // for each of those lines, how many boxes begin or end behind it
};

}  // namespace Quellex
