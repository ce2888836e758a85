#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string_view>

#include "engine/zendo/text/utf8.h"

namespace Quellex {

// A text in a place of fixed size. What doesn't fit is cut off, so nobody who writes gets behind the end.
class TextRoom {
 public:
  TextRoom(char* place, size_t size) : begin_(place), end_(place), limit_(place + size) {}

  char* begin() const { return begin_; }
  char* end() const { return end_; }
  size_t size() const { return static_cast<size_t>(end_ - begin_); }
  std::string_view text() const { return {begin_, size()}; }

  size_t room() const { return static_cast<size_t>(limit_ - end_); }
  // The free room behind the text, without the last `but` bytes of it.
  TextRoom rest(size_t but = 0) const { return {end_, room() - std::min(but, room())}; }

  // Returns how much of the text was taken.
  size_t append(std::string_view text) { return grow(text.copy(end_, room())); }
  void append(char c) {
    if (end_ != limit_) *end_++ = c;
  }
  // Appends a text, too. One that doesn't fit is cut behind a whole character.
  size_t appendCharacters(std::string_view text) {
    if (text.size() > room()) {
      text = text.substr(0, room());
      text.remove_suffix(zendo_utf8_unfinished(text));
    }
    return append(text);
  }
  // Adds `length` bytes to the text, which somebody has written to the rest.
  size_t grow(size_t length) {
    length = std::min(length, room());
    end_ += length;
    return length;
  }
  // Keeps only the first `length` bytes of the text.
  void cut(size_t length) { end_ = begin_ + std::min(length, size()); }
  void erase(size_t position, size_t length) {
    position = std::min(position, size());
    length = std::min(length, size() - position);
    memmove(begin_ + position, begin_ + position + length, size() - position - length);
    end_ -= length;
  }

 private:
  char* begin_;
  char* end_;
  char* limit_;
};

}  // namespace Quellex
