/*
 * Checks which sender and date are read from a mail header and which marks a scored message gets
 * from it. Small headers written out in full are parsed into HeaderFields, which then feed the
 * digest and the marks. Expected fields are compared byte for byte, so a change in their order or
 * spelling fails here.
 */
#include "apps/qxrelay/score_tagger.h"

#include <gtest/gtest.h>

#include <string>

namespace Quellex {
namespace {

// The loop ends because `next` takes each piece off the front of `text`. `position` grows only by
// lines that `add` counts as header, so it can lag behind the offset in the text.
HeaderFields readHeader(std::string_view text) {
  HeaderFields header;
  LineSplitter lines;
  uint64_t position = 0;
  while (const auto piece = lines.next(text)) {
    if (header.add(*piece, position) == HeaderFields::Line::header) position += piece->text.size();
  }
  return header;
}

TEST(HeaderFields, FindsTheSenderThatTheUserKnows) {
  const struct {
    const char* header;
    const char* sender;
  } cases[] = {
      {"From: Ann <Ann@Example.org>\r\n", "ann@example.org"},
      {"From: a@x.org, b@x.org\r\n", "b@x.org"},
      {"From: a@x.org\r\nFrom: b@x.org\r\n", "a@x.org"},
      {"Reply-To: r@x.org\r\nFrom: a@x.org\r\n", "r@x.org"},
      {"From: a@x.org\r\nREPLY-TO: r@x.org\r\nReply-To: s@x.org\r\n", "s@x.org"},
      {"From: a@x.org\r\nReply-To: \r\n", "a@x.org"},
      {"From: \"A very long name\"\r\n <a@x.org>\r\n", "a@x.org"},
      {"From:\r\n\ta@x.org\r\nTo: b@x.org\r\n", "a@x.org"},
      {"From: Ann <a@x.org> (at home)\r\n", "a@x.org"},
      {"From : a@x.org\r\nTo: b@x.org\r\n", ""},
      {"To: b@x.org\r\n", ""},
      {"From b@x.org Mon Jan 1\r\nFrom: a@x.org\r\n", "a@x.org"},
      {">From b@x.org Mon Jan 1\r\nFrom: a@x.org\r\n", "a@x.org"},
      {"From: a@x.org\r\nReply-To: nobody\r\n", "a@x.org"},
      {"Reply-To: r@x.org\r\nReply-To: \"r\" <root>\r\n", "r@x.org"},
      {"From: root\r\nFrom: a@x.org\r\n", "a@x.org"},
      {"From: a@x.org, Mailer\r\n", "a@x.org"},
  };
  for (const auto& c : cases) EXPECT_EQ(readHeader(c.header).extract_senders(), c.sender) << c.header;
}

TEST(ScoreTagger, DigestProvesTheScore) {
  const HeaderFields header = readHeader("dATE: \t Mon, 01 Jan 2024 00:00:00 +0000 \r\nDate: later\r\n");
  EXPECT_EQ(header.date(), "Mon, 01 Jan 2024 00:00:00 +0000");
  // A fixed digest, so that any change in how score, date and word are joined shows up.
  EXPECT_EQ(integrity_tag(87, header.date(), "abcdefghi"), "7fbe8f14e9b48b30ad7c0298df8d6072");
  EXPECT_EQ(integrity_tag(87, readHeader("Date: \r\n").date(), "abcdefghi"), "");
}

// The score is 80 throughout: a threshold of 80 is reached, 81 is not, and 101 and -1 are off even
// for phish.
TEST(ScoreTagger, MarksByThresholds) {
  const HeaderFields withSubject = readHeader("Subject: Offer\r\n");
  const HeaderFields without = readHeader("To: b@x.org\r\n");
  // The blank before the first colon makes the Subject below it one that not every reader finds,
  // so a Subject of our own is expected as well.
  const HeaderFields hidden = readHeader("To : b@x.org\r\nSubject: Offer\r\n");
  const std::string always = "X-Quellex-Score: 80\r\nX-Quellex-IP: 127.0.0.1\r\n";
  const struct {
    const char* name;
    int32_t flag, subject;
    bool phish;
    const HeaderFields& header;
    std::string prefix, lines;
  } cases[] = {
      {"off", 0, 0, false, withSubject, "", always},
      {"below", 81, 81, false, withSubject, "", always},
      {"reached", 80, 80, false, withSubject, "[quellex] ", "X-Quellex-Flag: Yes\r\n" + always},
      {"phish", 0, 80, true, withSubject, "[quellex] phish", always},
      {"too high a threshold", 101, -1, true, withSubject, "", always},
      {"no subject", 1, 1, true, without, "[quellex] phish",
       "X-Quellex-Flag: Yes\r\nSubject: [quellex] \r\n" + always},
      {"a subject that not all can see", 0, 1, false, hidden, "[quellex] ",
       "Subject: [quellex] \r\n" + always},
  };
  for (const auto& c : cases) {
    const Marks marks =
        makeMarks({.score = 80, .summary = "None", .phish = c.phish}, c.header,
                  {.spam_flag = c.flag, .spam_subject = c.subject, .clientAddress = "127.0.0.1"});
    EXPECT_EQ(marks.subjectPrefix, c.prefix) << c.name;
    EXPECT_EQ(marks.lines, c.lines) << c.name;
  }
}

TEST(ScoreTagger, SummaryCantForgeHeaders) {
  EXPECT_EQ(summaryLine("None"), "X-Quellex-Summary: None\r\n");
  // CR and LF each end a line, and blank lines vanish. "Subject: forged" and "Bcc: y" get a
  // leading blank and so continue the field above them.
  EXPECT_EQ(summaryLine("a\r\n\r\nSubject: forged\n\rb\r\n \r\nExtra-info-charsets: x\nBcc: y\r\n"),
            "X-Quellex-Summary: a\r\n Subject: forged\r\n b\r\nExtra-info-charsets: x\r\n Bcc: y\r\n");
}

}  // namespace
}  // namespace Quellex
