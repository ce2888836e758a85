#include "engine/zendo/html/html_output.h"

#include <algorithm>

#include "engine/zendo/text/utf8.h"

namespace Quellex {

void HtmlOutput::reset() {
  rewind();
  readTag_ = 0;
  last_ = Put::TEXT;
}

void HtmlOutput::rewind() {
  begin_ = end_ = nextRun_ = 0;
  runs_.clear();
}

void HtmlOutput::putCharacter(char32_t character) {
  end_ += zendo_unichar_to_utf8(character, text_ + end_, room());
  last_ = Put::TEXT;
}

size_t HtmlOutput::putAsFits(std::string_view text, zendo_converter_handle& converter, bool complete) {
  if (!converter.converts()) {
    text = text.substr(0, room());
    text.remove_suffix(zendo_utf8_unfinished(text));
    append(text, Put::TEXT);
    return text.size();
  }
  size_t consumed = 0, written = 0;
  const int result = zendo_iconv_decode(converter, text, text_ + end_, room(), consumed, written);
  end_ += written;
  last_ = Put::TEXT;
  return result == ZENDO_DECODE_NEED_INPUT && complete ? text.size() : consumed;
}

size_t HtmlOutput::read(char* output, size_t room) {
  while (nextRun_ < runs_.size() && runs_[nextRun_].begin == begin_) readTag_ = runs_[nextRun_++].tag;
  const std::string_view run(text_ + begin_,
                             (nextRun_ < runs_.size() ? runs_[nextRun_].begin : end_) - begin_);
  size_t length = std::min(room, run.size());
  if (length < run.size()) length -= zendo_utf8_unfinished(run.substr(0, length));
  begin_ += run.copy(output, length);
  return length;
}

}  // namespace Quellex
