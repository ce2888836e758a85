// Finds text that is written in columns, one letter a line, to be read from top
// to bottom.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

class LineShape {
 public:
  using Columns = std::vector<std::string>;

  // A new body starts.
  void reset() {
    columns_.clear();
    words_.clear();
  }
  // Takes every line of the body. A line of text ends the columns in front of it, and gives their words.
  // Columns of only a few letters are none.
  Columns see(std::string_view line);

 private:
  struct Letter {
    size_t place;  // in the line
    std::string_view text;
  };
  struct Column {
    size_t place;
    std::string text;
  };

  bool readLetters(std::string_view line);
  bool addLetters();

  std::vector<Letter> letters_;  // of the line
  std::vector<Column> columns_;  // of the block that is being read
  Columns words_;                // what the columns of earlier blocks say
};

}  // namespace Quellex
