/*
 * Feeds texts to LineSplitter in chunks of several sizes and expects the same pieces whatever the
 * size, both for short lines and for one that exceeds kLongestPiece.
 */
#include "apps/qxrelay/line_splitter.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Quellex {
namespace {

// Lines as they come out when the input arrives in pieces of one size. A piece that goes on with a
// line begins with "~".
std::vector<std::string> split(std::string_view text, size_t pieceSize) {
  LineSplitter lines;
  std::vector<std::string> result;
  for (; !text.empty(); text.remove_prefix(std::min(pieceSize, text.size()))) {
    std::string_view input = text.substr(0, pieceSize);
    // next() shortens its own view, so the loop runs until the chunk is used up and a line's
    // beginning stays in the splitter for the next chunk.
    while (const auto piece = lines.next(input)) {
      EXPECT_EQ(piece->ends, piece->text.ends_with('\n'));
      result.push_back((piece->begins ? "" : "~") + std::string(piece->text));
    }
    EXPECT_TRUE(input.empty());
  }
  result.push_back("rest:" + std::string(lines.rest()));
  return result;
}

TEST(LineSplitter, GivesWholeLinesHoweverTheyArrive) {
  const std::vector<std::string> expected = {"a\r\n", "\n", "long line\r\n", "rest:open"};
  for (const size_t size : {1, 2, 3, 5, 100})
    EXPECT_EQ(split("a\r\n\nlong line\r\nopen", size), expected) << size;
}

TEST(LineSplitter, CutsLinesThatAreTooLongToHold) {
  constexpr size_t longest = LineSplitter::kLongestPiece;
  const std::string line = std::string(longest, 'x') + "yy\r\n";
  const std::vector<std::string> expected = {std::string(longest, 'x'), "~yy\r\n", "next\n", "rest:"};
  // With longest - 1 the second chunk has room for one byte before the piece is full; 2 * longest
  // fills a piece without a copy.
  for (const size_t size : {size_t{1000}, longest - 1, longest, longest + 1, 2 * longest}) {
    EXPECT_EQ(split(line + "next\n", size), expected) << size;
  }
}

}  // namespace
}  // namespace Quellex
