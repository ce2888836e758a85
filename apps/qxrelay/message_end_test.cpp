/*
 * Runs MessageEnd over texts with near and true end lines and compares three things: what goes on,
 * what stays in the input for the next command, and whether an end was found. The same texts
 * arrive in chunks of several sizes, since the result must not depend on where the stream is cut.
 */
#include "apps/qxrelay/message_end.h"

#include <gtest/gtest.h>

#include <string>

namespace Quellex {
namespace {

using Rule = MessageEnd::Rule;

struct Case {
  Rule rule;
  std::string input;
  std::string message;  // as it goes on
  std::string behind;   // what belongs to the next command
  // False for a text that stops behind a dot: the dot is then held and missing from message.
  bool ended = true;
};

TEST(MessageEnd, EndsWhereNoOtherServerCanSeeAnotherEnd) {
  // More than a dot line may hold, so the dot goes on before its line has ended: doubled for smtp,
  // as it came for pop3.
  const std::string manyReturns(2000, '\r');
  const Case cases[] = {
      {Rule::pop3, "a\r\n.\r\n+OK", "a\r\n.\r\n", "+OK"},
      {Rule::pop3, ".\r\n", ".\r\n", ""},
      {Rule::pop3, "a\n.\r\n", "a\n.\r\n", ""},
      {Rule::pop3, "a\n.\nb\r\n..\r\n.x\r\n.\r\nz", "a\n.\nb\r\n..\r\n.x\r\n.\r\n", "z"},
      {Rule::pop3, "a\r\n.", "a\r\n", "", false},
      {Rule::pop3BareLineFeeds, "a\n.\nb", "a\n.\n", "b"},
      {Rule::pop3BareLineFeeds, "a\n.\r\nb", "a\n.\r\n", "b"},

      {Rule::smtp, "a\r\n.\r\nQUIT", "a\r\n.\r\n", "QUIT"},
      {Rule::smtp, ".\r\n", ".\r\n", ""},
      {Rule::smtp, "a\n.\r\nMAIL\r\n.\r\n", "a\n..\r\nMAIL\r\n.\r\n", ""},
      {Rule::smtp, "a\r\n.\nMAIL\r\n.\r\n", "a\r\n..\nMAIL\r\n.\r\n", ""},
      {Rule::smtp, "a\n.\nMAIL\r\n.\r\n", "a\n..\nMAIL\r\n.\r\n", ""},
      {Rule::smtp, "a\r\n.\r\r\nMAIL\r\n.\r\n", "a\r\n..\r\r\nMAIL\r\n.\r\n", ""},
      {Rule::smtp, "a\n.\n.\r\nb\r\n.\r\n", "a\n..\n..\r\nb\r\n.\r\n", ""},
      {Rule::smtp, "a\r\n.\r.\r\n..\r\n.b\r\n\r\n.\r\n", "a\r\n.\r.\r\n..\r\n.b\r\n\r\n.\r\n", ""},
      {Rule::smtp, "a\r\n." + manyReturns + "b\r\n.\r\n", "a\r\n.." + manyReturns + "b\r\n.\r\n", ""},
      {Rule::pop3, "." + manyReturns + "\n.\r\n", "." + manyReturns + "\n.\r\n", ""},
      // A doubled line of one dot still ends in CR LF.
      {Rule::smtp, "a\n.\r\n.\r\nb", "a\n..\r\n.\r\n", "b"},
  };
  for (const Case& c : cases) {
    // Size 1 puts the dot, the carriage return and the line feed into separate calls.
    for (const size_t pieceSize : {1, 2, 3, 100}) {
      SCOPED_TRACE(testing::PrintToString(c.input) + " by " + std::to_string(pieceSize));
      MessageEnd end(c.rule);
      std::string message;
      bool ended = false;
      std::string_view rest = c.input;
      while (!ended && !rest.empty()) {
        std::string_view piece = rest.substr(0, pieceSize);
        const size_t size = piece.size();
        ended = end.take(piece, message);
        rest.remove_prefix(size - piece.size());
      }
      EXPECT_EQ(ended, c.ended);
      EXPECT_EQ(message, c.message);
      EXPECT_EQ(rest, c.behind);
    }
  }
}

TEST(MessageEnd, HoldsNoEndlessLine) {
  MessageEnd end(Rule::smtp);
  std::string message;
  const std::string returns(100'000, '\r');
  // The dot alone is held by the first call; the second exceeds the limit and sends it doubled
  // with the returns, without an end.
  for (std::string_view input : {std::string_view("."), std::string_view(returns)}) end.take(input, message);
  EXPECT_EQ(message, ".." + returns);
}

TEST(MessageEnd, FirstLineCountsOnlyBehindACompleteDataLine) {
  MessageEnd end(Rule::smtp, false);
  std::string message;
  // The first dot is doubled because the constructor got false; the last one follows x and CR LF
  // and counts as the end.
  std::string_view input = ".\r\nx\r\n.\r\n";
  EXPECT_TRUE(end.take(input, message));
  EXPECT_EQ(message, "..\r\nx\r\n.\r\n");
}

}  // namespace
}  // namespace Quellex
