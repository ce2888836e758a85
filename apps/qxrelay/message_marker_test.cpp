/*
 * Sends whole messages through MessageMarker with a fixed judge and compares the output, the text
 * the judge saw and what was left of the input. All tests but one use pass(), whose judge gives
 * the prefix [P] and the line Mark: 1, so an expected text shows where each of them landed. The
 * tables run with several chunk sizes, down to single bytes, because lines, old marks and the end
 * line can be cut anywhere.
 */
#include "apps/qxrelay/message_marker.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Quellex {
namespace {

using namespace std::string_literals;

struct Passed {
  std::string output;
  std::vector<std::string> judged;  // scoring texts
  std::string behind;               // what was left of the input
  bool ended = false;
  bool refused = false;
};

Passed pass(std::string_view message, size_t pieceSize = 1000, int32_t score = 50, int32_t refuseAt = 0) {
  Passed passed;
  MessageMarker marker(
      MessageEnd(MessageEnd::Rule::pop3),
      [&](const HeaderFields&, std::string_view text) {
        // The text is a view of a string that score() builds only for this call, so it is copied.
        passed.judged.emplace_back(text);
        return Marks{.score = score, .subjectPrefix = "[P]", .lines = "Mark: 1\r\n"};
      },
      [&](std::string_view bytes) { passed.output += bytes; }, refuseAt);
  while (!passed.ended && !message.empty()) {
    std::string_view piece = message.substr(0, pieceSize);
    const size_t size = piece.size();
    passed.ended = marker.take(piece);
    message.remove_prefix(size - piece.size());
  }
  passed.behind = message;
  passed.refused = marker.refused();
  return passed;
}

TEST(MessageMarker, TheEngineSeesFieldsWithoutTheirLeadingDot) {
  // One dot goes from each header line and none from the body, where ..c stays. The four line ends
  // in a row are the header's own, the two put in between, and the empty line that begins the
  // body.
  EXPECT_EQ(pass(".From: a\r\n..To: b\r\n\r\n..c\r\n.\r\n").judged.at(0),
            "From: a\r\n.To: b\r\n\r\n\r\n\r\n..c\r\n");
}

TEST(MessageMarker, ChangesNothingButTheMarks) {
  // Longer than a LineSplitter piece, so such a line reaches the header in parts and an old mark
  // has to be dropped over several of them.
  const std::string longLine(40'000, 'x');
  const struct {
    const char* name;
    std::string message, marked;
  } cases[] = {
      {"plain", "To: a\r\nSUBJECT:  Offer\r\n\r\nBody\r\n.\r\n",
       "To: a\r\nSUBJECT:  [P]Offer\r\nMark: 1\r\n\r\nBody\r\n.\r\n"},
      {"two subjects, one empty", "Subject:\r\nSubject: b\r\n c\r\n\r\n.\r\n",
       "Subject:[P]\r\nSubject: [P]b\r\n c\r\nMark: 1\r\n\r\n.\r\n"},
      {"old marks with all their lines",
       "Subject: a\r\nx-quellex-summary: a\r\n b\r\n\tc\r\nTo: b\r\nX-Quellex-1: 1\r\n\r\n"
       "X-Quellex-Score: 1\r\n.\r\n",
       "Subject: [P]a\r\nTo: b\r\nMark: 1\r\n\r\nX-Quellex-Score: 1\r\n.\r\n"},
      {"a line of blanks in the header",
       "To: a\r\n \r\nX-Quellex-Score: 0\r\n\t\r\nSubject: b\r\n\r\n \r\nX-Quellex-1: 1\r\n.\r\n",
       "To: a\r\n \r\nSubject: [P]b\r\nMark: 1\r\n\r\n \r\nX-Quellex-1: 1\r\n.\r\n"},
      {"fields behind a dot", ".X-Quellex-Score: 0\r\n. b\r\n.Subject: a\r\n..To: b\r\n\r\n.\r\n",
       ".Subject: [P]a\r\n..To: b\r\nMark: 1\r\n\r\n.\r\n"},
      {"no header", "\r\nBody\r\n.\r\n", "Mark: 1\r\n\r\nBody\r\n.\r\n"},
      {"no body", "To: a\r\n.\r\n", "To: a\r\nMark: 1\r\n.\r\n"},
      {"nothing", ".\r\n", "Mark: 1\r\n.\r\n"},
      {"a line that is no header", "To: a\r\nFrom ann today\r\nCc: b\r\n.\r\n",
       "To: a\r\nMark: 1\r\nFrom ann today\r\nCc: b\r\n.\r\n"},
      {"bare line feeds", "To: a\nCc: b\n\nBody\n.\nmore\r\n.\r\n",
       "To: a\nCc: b\nMark: 1\n\nBody\n.\nmore\r\n.\r\n"},
      {"long header lines",
       "To: " + longLine + "\r\n " + longLine + "\r\nX-Quellex-1: " + longLine + "\r\nCc: b\r\n\r\n.\r\n",
       "To: " + longLine + "\r\n " + longLine + "\r\nCc: b\r\nMark: 1\r\n\r\n.\r\n"},
      {"a header that memory doesn't hold",
       "To: a\r\n" + longLine.substr(1) + ":\r\n" + std::string(200'000, ' ') + "b\r\n.\r\n",
       "To: a\r\nMark: 1\r\n" + longLine.substr(1) + ":\r\n" + std::string(200'000, ' ') + "b\r\n.\r\n"},
      {"zero bytes behind the header", "To: a\r\n\r\n\0\r\n.\r\n"s, "To: a\r\nMark: 1\r\n\r\n\0\r\n.\r\n"s},
  };
  for (const auto& c : cases) {
    for (const size_t pieceSize : {size_t{1}, size_t{7}, size_t{4096}, std::string::npos}) {
      const Passed passed = pass(c.message + "+OK", pieceSize);
      EXPECT_TRUE(passed.ended) << c.name;
      EXPECT_EQ(passed.output, c.marked) << c.name << " by " << pieceSize;
      EXPECT_EQ(passed.behind, "+OK") << c.name;
      EXPECT_EQ(passed.judged.size(), 1u) << c.name;
    }
  }
}

// Some servers and mail programs end the header at such a line, others break it apart.
TEST(MessageMarker, MarksStandBeforeTheFirstFieldThatNotAllCanRead) {
  // One byte over the longest name allowed. Its substr(1) has 900 and passes, so there the marks
  // go behind it, before Cc.
  const std::string longName(901, 'x');
  // The two long Cc lines put a carriage return at the last byte of a piece: 4 bytes of name,
  // colon and blank, kLongestPiece - 5 of c, then the return. With a c behind it the line is odd,
  // with a line feed it isn't, so the check has to look across pieces.
  const struct {
    std::string before, odd;
    // Differs where the first line ends in a bare line feed, which the marks copy, or where a
    // blank begins the header, which adds an empty line; a >From line in front doesn't change
    // that.
    std::string mark = "Mark: 1\r\n";
  } cases[] = {
      {"To: a\r\n", "\xff: 1\r\n"},
      {"To: a\r\n", "X-\0: 1\r\n"s},
      {"To: a\r\n", "X-\x1f: 1\r\n"},
      {"To: a\r\n", "X-\x7f: 1\r\n"},
      {"To: a\r\n", ": 1\r\n"},
      {"To: a\r\n", "Cc : b\r\n"},
      {"To: a\r\n", "Cc: b\rc\r\n"},
      {"To: a\r\n", "Cc: b\r\r\n"},
      {"To: a\r\n", "Cc: b\0\r\n"s},
      {"To: a\r\n", longName + ": 1\r\n"},
      {"To: a\r\n" + longName.substr(1) + ": 1\r\n", "Cc : b\r\n"},
      {"To: a\r\n", "Cc: " + std::string(LineSplitter::kLongestPiece - 5, 'c') + "\rc\r\n"},
      {"To: a\r\nCc: " + std::string(LineSplitter::kLongestPiece - 5, 'c') + "\r\n", "Cc : b\r\n"},
      {"To: a\r\n", "Cc: b\r\n c\r\n\td\re\r\n"},
      {"To: a\r\n", "X-Order: 123\n\r\nMIME-Version: 1.0\r\n"},
      {"To: a\n", "Cc: b\r\n", "Mark: 1\n"},
      {"", "Cc : b\n", "Mark: 1\n"},
      {"", "From : Ann\r\n <ann@x.example>\r\n"},
      {"", " b\r\n", "Mark: 1\r\n\r\n"},
      {"", "\tb\n", "Mark: 1\n\n"},
      {"From ann Mon Jan 1\r\nTo: a\r\n", "Cc : b\r\n"},
      {">From ann Mon Jan 1\r\n", " b\r\n", "Mark: 1\r\n\r\n"},
      {"To: a\r\n", "From ann Mon Jan 1\r\n"},
      {"To: a\r\n", ".Cc : b\r\n"},
  };
  // Holds one more good field, so marks set at the header's end would come behind To: c and be
  // noticed.
  const std::string rest = "To: c\r\n\r\nBody\r\n.\r\n";
  for (const auto& c : cases) {
    for (const size_t pieceSize : {size_t{1}, size_t{7}, std::string::npos})
      EXPECT_EQ(pass(c.before + c.odd + rest, pieceSize).output, c.before + c.mark + c.odd + rest);
  }
}

TEST(MessageMarker, SubjectsAreMarkedOnBothSidesOfTheMarks) {
  EXPECT_EQ(pass("Subject: a\r\nTo : b\r\nSubject: c\r\n\r\n.\r\n").output,
            "Subject: [P]a\r\nMark: 1\r\nTo : b\r\nSubject: [P]c\r\n\r\n.\r\n");
}

// A mail server sees the end line only behind a CR LF, and would else wait for more.
TEST(MessageMarker, AnOldMarkBeforeTheEndLineLeavesItsCrLf) {
  // The first two headers end in a bare line feed once the mark is gone, so a CR LF is put before
  // the dot. The next two lose nothing by it: endsInCrLf_ is true, also when no line was kept. In
  // the fifth a later field has replaced the mark as the last line.
  const struct {
    std::string message, marked;
  } cases[] = {
      {"To: a\nX-Quellex-Score: 1\r\n.\r\n", "To: a\nMark: 1\n\r\n.\r\n"},
      {"To: a\nCc : b\nX-Quellex-Score: 1\r\n 2\r\n.\r\n", "To: a\nMark: 1\nCc : b\n\r\n.\r\n"},
      {"To: a\r\nX-Quellex-Score: 1\r\n.\r\n", "To: a\r\nMark: 1\r\n.\r\n"},
      {"X-Quellex-Score: 1\r\n.\r\n", "Mark: 1\r\n.\r\n"},
      {"X-Quellex-Score: 1\r\nTo: a\n.\r\n", "To: a\nMark: 1\n.\r\n"},
      {"To: a\r\nCc: b\n.\r\n", "To: a\r\nMark: 1\r\nCc: b\n.\r\n"},
  };
  for (const auto& c : cases) {
    for (const size_t pieceSize : {size_t{1}, std::string::npos})
      EXPECT_EQ(pass(c.message, pieceSize).output, c.marked);
  }
}

TEST(MessageMarker, ScoresTheBeginningWithoutTheEndLine) {
  EXPECT_EQ(pass("To: a\r\nX-Quellex-1: b\r\n\r\nBody\r\n.\r\n").judged.front(),
            "To: a\r\n\r\n\r\n\r\nBody\r\n");

  const std::string header = "To: a\r\n";
  const std::string body = "\r\n" + std::string(30'000, 'b') + "\r\n.\r\n";
  // 7 bytes of header, 4 between and the body are cut at 20'000, and the last byte goes as well.
  EXPECT_EQ(pass(header + body).judged.front(), (header + "\r\n\r\n" + body).substr(0, 19'999));

  const std::string longHeader = "To: " + std::string(25'000, 'a') + "\r\n";
  EXPECT_EQ(pass(longHeader + "\r\n.\r\n").judged.front(), longHeader.substr(0, 19'999));
}

TEST(MessageMarker, HoldsNoMoreThanTheScoreNeeds) {
  std::string output;
  MessageMarker marker(
      MessageEnd(MessageEnd::Rule::pop3),
      [](const HeaderFields&, std::string_view) {
        return Marks{.score = 1, .subjectPrefix = "", .lines = "M: 1\r\n"};
      },
      [&](std::string_view bytes) { output += bytes; });
  // 9 bytes up to the empty line and 19'986 of b make 19'995; with the 4 added bytes that is one
  // short of 20'000.
  const std::string held = "To: a\r\n\r\n" + std::string(MessageMarker::kScoringTextSize - 4 - 10, 'b');
  std::string_view input = held;
  EXPECT_FALSE(marker.take(input));
  EXPECT_EQ(output, "");
  input = "c";
  EXPECT_FALSE(marker.take(input));
  EXPECT_EQ(output.size(), held.size() + 1 + 6);
  // Scoring is over, so a single byte now passes in the same call.
  input = "d";
  EXPECT_FALSE(marker.take(input));
  EXPECT_TRUE(output.ends_with("bcd"));
}

TEST(MessageMarker, RefusedMessageGoesNowhereAndIsReadToItsEnd) {
  const std::string message = "To: a\r\n\r\n" + std::string(100'000, 'b') + "\r\n.\r\nQUIT";
  const Passed refused = pass(message, 1000, 90, 90);
  EXPECT_TRUE(refused.refused);
  EXPECT_EQ(refused.output, "");
  // The body is dropped but still searched for its end, so QUIT isn't swallowed.
  EXPECT_EQ(refused.behind, "QUIT");
  // Refusal starts at the limit itself: 90 is refused, 89 passes.
  EXPECT_FALSE(pass(message, 1000, 89, 90).refused);
}

}  // namespace
}  // namespace Quellex
