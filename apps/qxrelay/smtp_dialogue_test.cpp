/*
 * Plays both ends of an SMTP session against SmtpDialogue and compares what each side hears. A
 * Session joins the dialogue to a TestHost, which collects the bytes for client and server, the
 * log, the text to be scored and the number of scorings. Most cases turn on order: replies are
 * matched to commands through a queue that begins with the greeting, so a test has to send "220"
 * before the server's other replies count for commands.
 */
#include "apps/qxrelay/smtp_dialogue.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "apps/qxrelay/dialogue_test_host.h"

namespace Quellex {
namespace {

using namespace std::string_literals;

constexpr const char* kMail = "MAIL FROM:<a@x.org>\r\nRCPT TO:<b@y.org>\r\nDATA\r\n";

// The dialogue keeps references to `config` and `host`, so both are declared before it and outlive
// it. `config` is a copy because the default argument is gone once the constructor returns.
struct Session {
  explicit Session(const ProxyConfig& c = {}, size_t pieceSize = std::string::npos) : config(c) {
    host.pieceSize = pieceSize;
  }
  void client(std::string_view text) { host.clientSays(dialogue, text); }
  void server(std::string_view text) { host.serverSays(dialogue, text); }

  ProxyConfig config;
  TestHost host;
  SmtpDialogue dialogue{host, config};
};

// The same session runs with several piece sizes, as no result may depend on where the bytes are
// cut.
TEST(SmtpDialogue, OnlyTheReplyToDataStartsAMessage) {
  for (const size_t pieceSize : {size_t{1}, size_t{6}, std::string::npos}) {
    Session s({}, pieceSize);
    s.server("220-hello\r\n220 there\r\n");
    s.client(kMail);
    EXPECT_FALSE(s.dialogue.hearsClient());
    s.server("250 ok\r\n");
    // Only the first three characters are the code, so this line answers RCPT and starts no
    // message.
    s.server("250 354 is a fine number\r\n");
    EXPECT_FALSE(s.dialogue.hearsClient());
    s.server("354 go on\r\n");
    EXPECT_TRUE(s.dialogue.hearsClient());
    // A dot before a bare LF doesn't end the message. It goes on as "..", so that the server
    // doesn't see an end there either, and the QUIT behind it stays text. Only the dot before CR
    // LF ends the message, and the commands after it pass as commands.
    s.client("Subject: a\r\n\r\nDatabase\r\n.\nQUIT\r\n.\r\n" + std::string(kMail));
    EXPECT_EQ(s.host.heardByServer(),
              kMail + std::string("Subject: a\r\nMark: 1\r\n\r\nDatabase\r\n..\nQUIT\r\n.\r\n") + kMail);

    // The second message is refused, and its sender goes on with commands.
    s.server("250 queued\r\n250 ok\r\n550 no\r\n554 nobody left\r\n");
    // The four replies answer the message, MAIL, RCPT and DATA in turn. The 554 ends the wait for
    // DATA without starting a message.
    EXPECT_TRUE(s.dialogue.hearsClient());
    s.client("QUIT\r\n");
    // heardByServer gives only what came since its last call, hence QUIT alone.
    EXPECT_EQ(s.host.heardByServer(), "QUIT\r\n");
    EXPECT_EQ(s.host.scored, 1);
    EXPECT_EQ(s.host.log, std::vector<std::string>{"delivered <b@y.org> 1"});
  }
}

// A name counts as a host only with a letter in it and without brackets or blanks, otherwise it is
// "unknown". In the last path the quoted ">" doesn't end the address, while the blank and the byte
// \xe9 are dropped.
TEST(SmtpDialogue, TheEngineLearnsWhoStandsAtTheDoor) {
  const struct {
    std::string helo, path, name, sender;
  } kCases[] = {
      {"mx.example.org", "<a@example.org> SIZE=5", "mx.example.org", "a@example.org"},
      {"[198.51.100.1]", "<>", "unknown", ""},
      {"198.51.100.1", " a@example.org BODY=7BIT", "unknown", "a@example.org"},
      {"x ([198.51.100.1]) by y", "<\"a> \xe9\"@example.org>", "unknown", "\"a>\"@example.org"},
  };
  for (const auto& [helo, path, name, sender] : kCases) {
    Session s;
    s.client("HELO " + helo + "\r\nMAIL FROM:" + path + "\r\nMAIL FROM:<refused@example.net>\r\nDATA\r\n");
    // The 503 answers the second MAIL, so the sender stays the one that was accepted.
    s.server("220 hello\r\n250 ok\r\n250 ok\r\n503 again\r\n354 go on\r\n");
    s.host.heardByServer();
    s.client("To: a\r\n\r\n" + std::string(30'000, 'x') + "\r\n.\r\n");
    const std::string top =
        "Return-Path: <" + sender + ">\r\nReceived: from " + name + " ([192.0.2.7]) by quellex\r\nTo: a\r\n";
    EXPECT_EQ(s.host.scoringText.substr(0, top.size()), top);
    // The trace fields count toward the limit, and the 30,000 bytes of body make sure that it is
    // reached. The server gets the message without these fields, as the last check shows.
    EXPECT_EQ(s.host.scoringText.size(), 19'999u);
    EXPECT_TRUE(s.host.heardByServer().starts_with("To: a\r\nMark: 1\r\n"));
  }
}

TEST(SmtpDialogue, KeepsWhatComesBeforeTheReplyToData) {
  Session s;
  s.server("220 hello\r\n");
  s.client("DATA\r\nTo: a\r\n\r\n.\r\nQUIT\r\n");
  EXPECT_EQ(s.host.heardByServer(), "DATA\r\n");
  s.server("354 go on\r\n");
  EXPECT_EQ(s.host.heardByServer(), "To: a\r\nMark: 1\r\n\r\n.\r\nQUIT\r\n");
}

TEST(SmtpDialogue, ServerMayPassOverEmptyLines) {
  Session s;
  s.server("220 hello\r\n");
  // The server leaves the empty line unanswered, so the queue still has it in front when 354
  // comes. 354 starts a message whatever is in front.
  s.client("\r\nDATA\r\n");
  s.server("354 go on\r\n");
  s.client("\r\nx\r\n.\r\n");
  EXPECT_EQ(s.host.scored, 1);
}

// Such as Postfix, for which a zero byte ends the line.
TEST(SmtpDialogue, NoMailPassesThatOnlyTheServerSees) {
  // The `s` suffix keeps what follows the zero byte; a plain literal would end there.
  for (const std::string& command : {"DATA\0x\r\n"s, "NOOP\rDATA\r\n"s}) {
    Session s;
    s.server("220 hello\r\n");
    s.client(command + "NOOP\r\n");
    EXPECT_EQ(s.host.server, "NOOP\r\n");
    EXPECT_EQ(s.host.client, "220 hello\r\n500 Syntax error\r\n");
  }
  // With three replies to one command, the first 250 empties the queue and the second finds
  // nothing to answer. 354 must still start a message, or the mail would pass unscored.
  for (const std::string& answers : {"354 go on\r\n"s, "250 too\r\n250 many\r\n354 answers\r\n"s}) {
    Session s;
    s.server("220 hello\r\n");
    s.client("XDATA\r\n");
    s.server(answers);
    s.client("To: a\r\n\r\n.\r\n");
    EXPECT_EQ(s.host.server, "XDATA\r\nTo: a\r\nMark: 1\r\n\r\n.\r\n");
  }
}

TEST(SmtpDialogue, AnswersInTheOrderOfTheCommands) {
  Session s;
  s.client("EHLO x\r\n");
  EXPECT_EQ(s.host.client, "");
  s.server("220 hello\r\n");
  EXPECT_EQ(s.host.heardByClient(), "220 hello\r\n502 Quellex Proxy not configured with ESMTP support\r\n");
  // Only HELO and NOOP reach the server. The other three are answered here, each held back until
  // the replies to earlier commands are through: "250 one" releases one, "250 two" the other two.
  // The overlong line gets a single 500, however many pieces it comes in.
  s.client("HELO x\r\nSTARTTLS\r\nNOOP\r\n" + std::string(20'000, 'x') + "\r\nBDAT 5 LAST\r\n");
  EXPECT_EQ(s.host.server, "HELO x\r\nNOOP\r\n");
  EXPECT_EQ(s.host.client, "");
  s.server("250 one\r\n250 two\r\n");
  EXPECT_EQ(s.host.client,
            "250 one\r\n502 Command not implemented\r\n250 two\r\n500 Line too long\r\n502 Command not "
            "implemented\r\n");
}

TEST(SmtpDialogue, ClientCantRunFarAhead) {
  Session s;
  // These 1000 answers of our own wait behind the greeting, which makes 1001 entries. The greeting
  // releases them all at once.
  for (int i = 0; i < 1000; ++i) s.client("EHLO x\r\n");
  EXPECT_FALSE(s.dialogue.hearsClient());
  s.server("220 hello\r\n");
  EXPECT_TRUE(s.dialogue.hearsClient());
}

// The first line names the server, so "250-chunking" passes there. When the last line is dropped,
// the one held before it becomes the last: "250-SIZE 9" turns into "250 SIZE 9". The reply to NOOP
// isn't filtered.
TEST(SmtpDialogue, PassesOnlyExtensionsThatItCarries) {
  const struct {
    std::string reply, passed;
  } cases[] = {
      {"250-x.org\r\n250-STARTTLS\r\n250-SIZE 9\r\n250 CHUNKING\r\n", "250-x.org\r\n250 SIZE 9\r\n"},
      {"250-x.org\r\n250-binarymime\r\n250 8BITMIME\r\n", "250-x.org\r\n250 8BITMIME\r\n"},
      {"250-chunking\r\n250-CHUNKING\r\n250 STARTTLS\r\n", "250 chunking\r\n"},
      {"250 x.org\r\n", "250 x.org\r\n"},
      {"502 what\r\n", "502 what\r\n"},
  };
  for (const auto& c : cases) {
    Session s({.esmtp_mode = true});
    s.client("EHLO x\r\nNOOP\r\n");
    s.server("220 hello\r\n" + c.reply + "250-STARTTLS\r\n250 ok\r\n");
    EXPECT_EQ(s.host.client, "220 hello\r\n" + c.passed + "250-STARTTLS\r\n250 ok\r\n");
  }
}

// A score equal to `spam_reject` is enough. The client hears of it only after the final dot, and
// neither the text nor the RSET behind it reaches the server.
TEST(SmtpDialogue, RefusesSpamAfterItsLastByte) {
  Session s({.spam_reject = 90});
  s.host.nextScore = 90;
  s.server("220 hello\r\n");
  s.client("DATA\r\n");
  s.server("354 go on\r\n");
  s.host.heardByClient();
  s.host.heardByServer();
  s.client("To: a\r\n\r\n" + std::string(50'000, 'x'));
  EXPECT_EQ(s.host.client, "");
  s.client("\r\n.\r\nRSET\r\n");
  EXPECT_EQ(s.host.client, "550 Requested action not taken: excessive spam content\r\n");
  EXPECT_EQ(s.host.server, "");
  EXPECT_TRUE(s.host.ended);
}

TEST(SmtpDialogue, RewritesRecipients) {
  const struct {
    std::string line, strip, add, rewritten;
  } cases[] = {
      {"RCPT TO:<a@mail.example.org>\r\n", "example.org", "", "RCPT TO:<a@mail>\r\n"},
      {"RCPT TO:<a@mail.Example.ORG> NOTIFY=NEVER\r\n", "example.org", "local",
       "RCPT TO:<a@mail.local> NOTIFY=NEVER\r\n"},
      {"RCPT TO:<a@x.mail.example.org>\r\n", "example.org", "local", "RCPT TO:<a@x.mail>\r\n"},
      {"RCPT TO:a@mail.example.org\r\n", "example.org", "", "RCPT TO:a@mail\r\n"},
      {"RCPT TO:<a@example.org>\r\n", "example.org", "local", "RCPT TO:<a@example.org>\r\n"},
      {"RCPT TO:<a@other.org>\r\n", "example.org", "local", "RCPT TO:<a@other.org>\r\n"},
      {"RCPT TO:<postmaster>\r\n", "example.org", "local", "RCPT TO:<postmaster>\r\n"},
  };
  for (const auto& c : cases) EXPECT_EQ(rewriteRecipient(c.line, c.strip, c.add), c.rewritten);
}

}  // namespace
}  // namespace Quellex
