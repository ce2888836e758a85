// Finds text that is written in columns, one letter a line, to be read from top
// to bottom.
#pragma once

#include <array>
#include <string>
#include <string_view>

namespace Quellex {

class LineShape {
 public:
  static constexpr size_t COLUMNS = 4;
  using Columns = std::array<std::string, COLUMNS>;

  // A new body starts.
  void reset();
  // Sees every token. True when a block of columns ended: take() has them.
  bool see(std::string_view token);
  // The columns of the block, empty ones included. Starts afresh.
  const Columns& take();

 private:
  bool newline();
  bool report();
  bool letter(char c);
  bool breakLine();

  static constexpr size_t kLongest = 254;

  Columns texts_;
  Columns taken_;
  std::array<int, COLUMNS + 1> gaps_{};  // blanks before each column, learned from the first line
  size_t column_ = 0;
  int blanks_ = 0;
  bool firstLine_ = true;
  bool lineEmpty_ = true;
  bool broken_ = false;
};

}  // namespace Quellex
