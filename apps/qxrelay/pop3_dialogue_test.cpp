/*
 * Drives Pop3Dialogue through a TestHost and compares whole transcripts of what the client and the
 * server receive. The usual path is that a login names a server, the commands wait, the greeting
 * releases them, and each reply is matched with its command. The first test takes the web-mail
 * path instead, where no server is connected. Two tests repeat with different piece sizes, since
 * the result must not depend on how the bytes are split.
 */
#include "apps/qxrelay/pop3_dialogue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "apps/qxrelay/dialogue_test_host.h"

namespace Quellex {
namespace {

constexpr const char* kGreeting = "+OK POP3 Quellex Proxy Ready\r\n";

// The domain is looked up in lower case, but the gateway gets the command as typed, so its reply
// keeps "FIRST.test". RETR 2 fails and so brings no message to mark, and TOP counts as a list,
// which passes unmarked.
TEST(Pop3Dialogue, WebMailIsMarkedLikeAServersAndAnsweredInOrder) {
  for (const size_t pieceSize : {size_t{1}, std::string::npos}) {
    TestHost host;
    host.pieceSize = pieceSize;
    Pop3Dialogue dialogue(host);
    host.clientSays(dialogue,
                    "USER bob#FIRST.test\r\nUSER ann#first.test\r\nPASS x\r\nRETR 2\r\nRETR 1\r\nTOP 1 0\r\n"
                    "QUIT\r\nDELE 1\r\nQUIT\r\n");
    EXPECT_EQ(host.client, std::string(kGreeting) +
                               "+OK USER bob@FIRST.test set\r\n+OK USER ann@first.test set\r\n"
                               "+OK Mailbox open\r\n-ERR Message could not be fetched\r\n"
                               "+OK Message follows\r\nTo: a\r\nMark: 1\r\n\r\n..\r\none\r\n..two\r\n.\r\n"
                               "+OK Message follows\r\nTo: a\r\n\r\n.\r\n+OK Goodbye\r\n");
    EXPECT_TRUE(host.ended && host.connected.empty());
    EXPECT_EQ(host.service.asked.back(), TestService::kFirstMessage) << "nothing runs behind QUIT";
  }
}

TEST(Pop3Dialogue, LoginNamesTheServer) {
  // The last "#" divides user from server, so "ann#home" stays whole. Only the server part is cut
  // out: a blank or line end behind it remains, and so does the digest of APOP. Without a port in
  // the login it is 110.
  const struct {
    std::string login, server, toServer;
  } cases[] = {
      {"USER ann#Pop.Example.org\r\n", "pop.example.org:110", "USER ann\r\n"},
      {"user ann#pop.example.org:995 \r\n", "pop.example.org:995", "user ann \r\n"},
      {"USER ann#home#pop.example.org\n", "pop.example.org:110", "USER ann#home\n"},
      {"USER ann smith#pop.example.org\r\n", "pop.example.org:110", "USER ann smith\r\n"},
      {"APOP ann#pop.example.org 0123ab\r\n", "pop.example.org:110", "APOP ann 0123ab\r\n"},
  };
  for (const auto& c : cases) {
    TestHost host;
    Pop3Dialogue dialogue(host);
    host.clientSays(dialogue, c.login);
    EXPECT_EQ(host.connected, std::vector{c.server}) << c.login;
    EXPECT_EQ(host.server, "") << "before the greeting";
    host.serverSays(dialogue, "+OK <1@x>\r\n");
    EXPECT_EQ(host.server, c.toServer);
    EXPECT_EQ(host.client, kGreeting);
  }
}

TEST(Pop3Dialogue, AnswersUntilTheServerIsKnown) {
  TestHost host;
  host.reachable = false;
  Pop3Dialogue dialogue(host);
  // "USER " holds a blank and so gets past the test for a missing argument, but then has no "#".
  // After the failed connection the server is still unknown, so the proxy itself answers "quit",
  // and the CAPA behind it gets nothing.
  host.clientSays(dialogue, "CAPA\r\nUSER\r\nUSER \r\nUSER ann\r\nUSER ann#x.org:7\r\nquit\r\nCAPA\r\n");
  EXPECT_EQ(host.client, kGreeting + std::string("-ERR Command must be one of USER, APOP or QUIT\r\n"
                                                 "-ERR Missing argument\r\n"
                                                 "-ERR Could not determine server from username\r\n"
                                                 "-ERR Could not determine server from username\r\n"
                                                 "-ERR Failed connecting to server: x.org on port: 7\r\n"
                                                 "+OK QUIT\r\n"));
  EXPECT_TRUE(host.ended);
}

TEST(Pop3Dialogue, AServerThatRefusesToGreetAnswersTheLogin) {
  const std::string busy = "-ERR [SYS/TEMP] too many connections";
  const struct {
    std::string greeting, answer;
  } cases[] = {
      {busy + "\r\n", busy + "\r\n"},
      {busy + "\n", busy + "\r\n"},
      {busy, busy + "\r\n"},
      {"", "-ERR The server sent no greeting."},
      {"\x15\3\1", "-ERR The server sent no greeting."},
      {"+OK never en", "-ERR The server sent no greeting."},
  };
  for (const auto& c : cases) {
    for (const std::string login : {"USER ann#x.org:995\r\nPASS x\r\n", "APOP ann#x.org 0123\r\n"}) {
      TestHost host;
      Pop3Dialogue dialogue(host);
      host.clientSays(dialogue, login);
      EXPECT_TRUE(dialogue.awaitsGreeting());
      host.heardByClient();
      host.serverSays(dialogue, c.greeting);
      dialogue.serverFinished();
      EXPECT_TRUE(host.client.starts_with(c.answer) && host.client.ends_with("\r\n")) << host.client;
      // A complete "-ERR" line is refused at once, but the state stays Server::greets and
      // serverFinished() refuses again. The single line feed shows that the client hears only the
      // first refusal.
      EXPECT_EQ(std::ranges::count(host.client, '\n'), 1);
      EXPECT_TRUE(host.ended && host.server.empty());
    }
  }
}

// Everything is sent at once, and every list and message finds its command.
TEST(Pop3Dialogue, MarksEachOfManyMessagesUnderWay) {
  for (const size_t pieceSize : {size_t{1}, size_t{5}, std::string::npos}) {
    TestHost host;
    host.pieceSize = pieceSize;
    Pop3Dialogue dialogue(host);
    // "LIST 1" is due a status line alone, unlike a bare LIST. Taken for a list, it would swallow
    // the replies behind it up to the next lone dot.
    const std::string commands =
        "PASS p\r\nCAPA\r\nLIST\r\nLIST 1\r\nUIDL\r\nTOP 1 0\r\nRETR 9\r\nretr 1\r\nNOOP\r\nRETR "
        "2\r\nQUIT\r\n";
    host.clientSays(dialogue, "USER ann#x.org\r\n" + commands);
    host.heardByClient();
    host.serverSays(dialogue, "+OK split ");
    host.serverSays(dialogue, "greeting\r\n");
    EXPECT_EQ(host.heardByServer(), "USER ann\r\n" + commands);
    EXPECT_EQ(host.heardByClient(), "");

    // The "-ERR" line in the reply to CAPA is content of the list and must not use up the entry of
    // the next command.
    const std::string before =
        "+OK\r\n+OK 2 messages\r\n+OK\r\nUIDL\r\n-ERR is no status here\r\n.\r\n+OK\r\n1 9\r\n.\r\n+OK 1 "
        "9\r\n"
        "+OK\r\n1 x\r\n.\r\n+OK\r\nSubject: a\r\n\r\n.\r\n-ERR no such message\r\n";
    host.serverSays(dialogue, before + "+OK\r\nTo: a\r\n\r\n+OK\r\n.\r\n+OK\r\n+OK\r\n\r\n.\r\n+OK bye\r\n");
    EXPECT_EQ(
        host.client,
        before + "+OK\r\nTo: a\r\nMark: 1\r\n\r\n+OK\r\n.\r\n+OK\r\n+OK\r\nMark: 2\r\n\r\n.\r\n+OK bye\r\n");
    EXPECT_EQ(host.scored, 2);
  }
}

TEST(Pop3Dialogue, BareLineFeedsEndAMessageOnlyWhereTheServerUsesThem) {
  TestHost host;
  Pop3Dialogue dialogue(host);
  host.clientSays(dialogue, "USER ann#x.org\r\nRETR 1\r\nRETR 2\r\n");
  host.serverSays(dialogue, "+OK\n+OK\n");
  host.heardByClient();
  // This status line ends in CRLF, so ".\n" is text and only ".\r\n" ends the message.
  host.serverSays(dialogue, "+OK\r\nTo: a\r\n\r\n.\nb\r\n.\r\n");
  EXPECT_EQ(host.heardByClient(), "+OK\r\nTo: a\r\nMark: 1\r\n\r\n.\nb\r\n.\r\n");
  // Here the status line has a bare line feed, so ".\n" does end the message. The last "+OK" has
  // no line end and is passed on by serverFinished().
  host.serverSays(dialogue, "+OK\nTo: a\n\nb\n.\n+OK");
  dialogue.serverFinished();
  EXPECT_EQ(host.heardByClient(), "+OK\nTo: a\nMark: 2\n\nb\n.\n+OK");
}

TEST(Pop3Dialogue, SecondLoginStaysWithTheServer) {
  TestHost host;
  Pop3Dialogue dialogue(host);
  host.clientSays(dialogue, "USER ann#x.org\r\n");
  host.serverSays(dialogue, "+OK\r\n-ERR\r\n");
  host.heardByServer();
  host.clientSays(dialogue, "stls\r\nUSER bob#y.org:7\r\nPASS a#b\r\n");
  // "PASS a#b" keeps its "#", since only USER and APOP are searched for a server.
  EXPECT_EQ(host.server, "Xstls\r\nUSER bob\r\nPASS a#b\r\n");
  EXPECT_EQ(host.connected, std::vector<std::string>{"x.org:110"});
}

}  // namespace
}  // namespace Quellex
