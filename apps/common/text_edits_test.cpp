/*
 * Checks the text helpers on small examples.
 */
#include "apps/common/text_edits.h"

#include "gmock/gmock.h"

namespace Quellex {
namespace {

TEST(TextEdits, QuotesDigitsAndReplacements) {
  std::string quoted = "\"\"a \"b\" c\"";
  trim_quotes(quoted);
  EXPECT_EQ(quoted, "a \"b\" c");
  EXPECT_EQ(hex_string(10) + ' ' + hex_string(255) + ' ' + hex_string(4096), "0a ff 1000");

  std::string text = "aaa\r\nb\r\n";
  replace_all(text, "\r\n", "\n");
  // The new text contains the old one and must not be searched again: three letters become six.
  replace_all(text, "a", "aa");
  replace_all(text, "", "x");
  EXPECT_EQ(text, "aaaaaa\nb\n");
}

}  // namespace
}  // namespace Quellex
