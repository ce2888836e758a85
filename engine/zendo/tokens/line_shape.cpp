#include "engine/zendo/tokens/line_shape.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

// Whether a character that begins with this byte belongs to words. Beyond ASCII that is a guess: those of
// four bytes are taken for pictures.
bool isWordLetter(char c) {
  const auto byte = static_cast<uint8_t>(c);
  return isLetter(c) || isDigit(c) || (byte >= 0xC3 && byte < 0xF0);
}

}  // namespace

LineShape::Columns LineShape::see(std::string_view line) {
  const bool isText = !readLetters(line);
  if (letters_.empty() || !addLetters()) {
    for (Column& column : columns_) words_.push_back(std::move(column.text));
    columns_.clear();
    if (!letters_.empty()) addLetters();
  }
  if (!isText || words_.empty()) return {};
  const Columns words = std::exchange(words_, {});
  const bool isWords = std::ranges::any_of(words, [](const std::string& word) {
    constexpr ptrdiff_t kFewest = 4;
    return std::ranges::count_if(word, isWordLetter) >= kFewest;
  });
  return isWords ? words : Columns();
}

// Reads the letters of a line. False when two of them are neighbours: then it is a line of text.
bool LineShape::readLetters(std::string_view line) {
  constexpr std::string_view kNoBreak = "\u00A0";
  letters_.clear();
  bool isBehindLetter = false;
  for (size_t place = 0; !line.empty() && line[0] != '\n'; ++place) {
    const bool isBlank = line[0] == ' ' || line[0] == '\t' || line[0] == '\r' || line.starts_with(kNoBreak);
    if (!isBlank && isBehindLetter) {
      letters_.clear();
      return false;
    }
    size_t length = 0;
    zendo_read_char(line, length);
    if (!isBlank) letters_.push_back({place, line.substr(0, length)});
    isBehindLetter = !isBlank;
    line.remove_prefix(length);
  }
  return true;
}

// Adds the letters to the columns of their block. Its first line shows where these are. Later ones may lack a
// letter, but one beside the columns begins another block: then it returns false.
bool LineShape::addLetters() {
  constexpr size_t kLongest = 254;
  if (columns_.empty())
    for (const Letter& letter : letters_) columns_.push_back({letter.place, {}});
  const auto columnOf = [this](const Letter& letter) {
    return std::ranges::find(columns_, letter.place, &Column::place);
  };
  if (std::ranges::any_of(letters_, [&](const Letter& letter) { return columnOf(letter) == columns_.end(); }))
    return false;
  for (const Letter& letter : letters_)
    if (std::string& text = columnOf(letter)->text; text.size() < kLongest) text += letter.text;
  return true;
}

}  // namespace Quellex
