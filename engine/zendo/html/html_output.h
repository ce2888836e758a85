// The text of a page on its way out, as UTF-8. It is put in word by word, and read in runs that
// stand in one tag each.
//
// Letters that stand alone, each in a box of its own, are put together to the words that people see.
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

  // For a new page.
  void reset();
  // Makes all of it room again, once everything is read.
  void rewind();

  size_t room() const { return text_.room(); }
  bool isPending() const { return begin_ < readable_; }
  bool isBetweenWords() const { return last_ != Put::TEXT; }
  // Behind a letter or digit.
  bool isInWord() const { return isInWord(text_.size() > 0 ? text_.text().back() : before_); }
  static bool isInWord(char c) { return isLetter(c) || isDigit(c) || static_cast<uint8_t>(c) >= 0x80; }
  // What was put may be read. A letter that stands alone waits for what comes next, unless nothing does.
  void release(bool isAll);

  // What is put next stands in this tag.
  void setTag(int tag) {
    if (tag != (runs_.empty() ? readTag_ : runs_.back().tag)) runs_.push_back({text_.size(), tag});
  }
  // What there is no room for is lost. Blanks join to one, and so do line feeds.
  void putSpace() {
    if (last_ != Put::SPACE) append(" ", Put::SPACE);
  }
  void putLineFeed() {
    if (last_ != Put::LINE_FEED) append("\n", Put::LINE_FEED);
  }
  // Ends the line. The more boxes begin or end here, the wider the gap that people see.
  void endLine(size_t boxes);
  void putCharacter(char32_t character);
  // Returns how much of the text was taken. The converter has to get each word whole.
  size_t putText(std::string_view text, zendo_converter_handle& converter) {
    if (converter.converts() || text.size() > room()) return putAsFits(text, converter);
    append(text, Put::TEXT);
    return text.size();
  }

  // Whole characters of one run; nothing when none waits.
  void read(TextRoom& output);
  // Of what was read last.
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

  char before_ = '\n';         // what stood in front of all that is there
  size_t line_ = 0;            // where the line begins that is being put
  bool isLineRead_ = false;    // and its beginning was read already
  size_t letters_ = 0;         // where the lines begin in front of it that hold a letter each
  std::vector<size_t> boxes_;  // that begin or end behind each of those
};

}  // namespace Quellex
