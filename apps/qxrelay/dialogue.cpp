#include "apps/qxrelay/dialogue.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {

std::string commandWord(std::string_view line) {
  const auto begin = std::find_if_not(line.begin(), line.end(), isSpace);
  std::string word(begin, std::find_if(begin, line.end(), isSpace));
  toUpper(word);
  return word;
}

bool isWebRequest(const LinePiece& firstLine) {
  const std::string_view line = trimmed(firstLine.text);
  // No command is as long as an address on the web can be.
  return !firstLine.ends || startsWithNoCase(line.substr(line.rfind(' ') + 1), "HTTP/");
}

}  // namespace Quellex
