#include "apps/qxrelay/webmail/pop3_gateway.h"

#include <gmock/gmock.h>

#include "apps/qxrelay/webmail/test_service.h"

namespace Quellex {
namespace {

using platform::HttpResponse;
using Service = TestService;

// The reply to the last command behind a login, without its line end.
std::string lastReply(Service& service, const std::vector<std::string>& commands) {
  Pop3Gateway gateway(service.access());
  gateway.dispatch("USER ann#first.test\r\n");
  std::string reply = gateway.dispatch("PASS secret\r\n");
  for (const std::string& command : commands) reply = gateway.dispatch(command + "\r\n");
  return reply.substr(0, reply.size() - 2);
}

TEST(Pop3Gateway, AWholeSession) {
  const std::pair<std::string, std::string> steps[] = {
      {"PASS x", "-ERR USER not yet set"},
      {"APOP a b", "-ERR Unknown command"},
      {"RETR 1", "-ERR RETR only valid in TRANSACTION state"},
      {"USER", "-ERR Missing username argument"},
      {"user ann#first.test", "+OK USER ann@first.test set"},
      {"PASS", "-ERR Missing password argument"},
      {"PASS x", "+OK Mailbox open"},
      {"USER bob", "-ERR USER only valid in AUTHORIZATION state"},
      {"STAT", "+OK 3 30"},
      {"UIDL", "+OK Unique-ID listing follows\r\n1 a\r\n2 b\r\n."},
      {"UIDL 3", "-ERR No such message"},
      {"RETR 3", "-ERR No such message"},
      {"LIST 02", "+OK 02 20"},
      {"LIST 0", "-ERR No such message"},
      {"LIST 4", "-ERR No such message"},
      {"RETR", "-ERR Missing message number argument"},
      {"RETR 1", "+OK Message follows\r\nTo: a\r\n\r\n..\r\none\r\n..two\r\n."},
      {"TOP 1", "-ERR Bad line count argument argument"},
      {"TOP 1 0", "+OK Message follows\r\nTo: a\r\n\r\n."},
      {"TOP 1 2", "+OK Message follows\r\nTo: a\r\n\r\n..\r\none\r\n."},
      {"DELE 1", "+OK Message Deleted"},
      {"DELE 1", "-ERR No such message"},
      {"RETR 1", "-ERR No such message"},
      {"LIST", "+OK Mailbox scan listing follows\r\n2 20\r\n3 0\r\n."},
      {"STAT", "+OK 2 20"},
      {"RSET", "+OK Undeleted all messages"},
      {"NOOP", "+OK Nothing done!"},
      {"DELE 2", "+OK Message Deleted"},
      {"QUIT", "+OK Goodbye"},
  };
  for (const char* lineEnd : {"\r\n", "\n"}) {
    Service service;
    Pop3Gateway gateway(service.access());
    for (const auto& [command, reply] : steps)
      EXPECT_EQ(gateway.dispatch(command + lineEnd), reply + "\r\n") << command;
    EXPECT_EQ(service.asked.back(), Service::kMove);
    EXPECT_EQ(service.lastBody,
              "<?xml version=\"1.0\"?><D:move xmlns:D=\"DAV:\"><D:target>\r\n<D:href>b</D:href>\r\n"
              "</D:target></D:move>\r\n");
  }
}

TEST(Pop3Gateway, NoFailureLooksLikeSuccess) {
  const char* const kUnread = "-ERR Mailbox could not be read";
  const char* const kUnfetched = "-ERR Message could not be fetched";
  const char* const kStayed = "-ERR some deleted messages not removed";
  const std::string inboxOnly = "<D:response><D:href>http://h/inbox/</D:href></D:response>";
  const std::string trashInAFile =
      "<D:response><D:href>file:///x</D:href><hm:special>deleteditems</hm:special></D:response>";
  const struct {
    const char* request;
    HttpResponse response;
    std::vector<std::string> commands;
    const char* reply;
  } cases[] = {
      {Service::kLogin, Service::reply(401, "Who are you?"), {}, "-ERR Bad login"},
      {Service::kLogin, Service::reply(207), {}, "-ERR Bad login"},
      {Service::kLogin,
       Service::reply(200, "<hm:msgfolderroot>file:///etc/</hm:msgfolderroot>"),
       {},
       kUnread},
      {Service::kFolders, Service::reply(500, inboxOnly), {}, kUnread},
      {Service::kFolders, Service::reply(207, "<D:multistatus/>"), {}, kUnread},
      {Service::kInbox, Service::reply(503), {"STAT"}, "-ERR STAT only valid in TRANSACTION state"},
      {Service::kInbox, Service::reply(200, "<html>Closed today</html>"), {}, kUnread},
      {Service::kInbox, Service::reply(207, "<D:multistatus/>"), {"STAT"}, "+OK 0 0"},
      {Service::kFirstMessage, Service::reply(500, "Sorry"), {"RETR 1"}, kUnfetched},
      {Service::kFirstMessage, Service::reply(200), {"TOP 1 0"}, kUnfetched},
      {Service::kFirstMessage, Service::reply(206, "To: a"), {"RETR 1"}, kUnfetched},
      {Service::kFirstMessage, Service::reply(200, "To: a", HttpResponse::timedOut), {"RETR 1"}, kUnfetched},
      {Service::kFirstMessage, Service::reply(200, "\n<!DOCTYPE html>Please log in"), {"RETR 1"}, kUnfetched},
      {Service::kMove, Service::reply(200, "<HTML>Please log in"), {"DELE 1", "QUIT"}, kStayed},
      {Service::kMove, Service::reply(200, "Please log in"), {"DELE 1", "QUIT"}, kStayed},
      {Service::kMove, Service::reply(403), {"DELE 1", "QUIT"}, kStayed},
      {Service::kMove,
       Service::reply(207, "<D:multistatus><D:status>HTTP/1.1 201 Created</D:status>"),
       {"DELE 1", "QUIT"},
       kStayed},
      {Service::kMove,
       Service::reply(207, "<D:status>HTTP/1.1 423 Locked</D:status>"),
       {"DELE 1", "QUIT"},
       kStayed},
      {Service::kMove,
       Service::reply(207, "<D:status>HTTP/1.1 201 Created</D:status>"),
       {"DELE 1", "QUIT"},
       "+OK Goodbye"},
      {Service::kFolders, Service::reply(207, inboxOnly), {"DELE 1", "QUIT"}, kStayed},
      {Service::kFolders, Service::reply(207, inboxOnly + trashInAFile), {"DELE 1", "QUIT"}, kStayed},
  };
  for (const auto& c : cases) {
    Service service;
    service.replies[c.request] = c.response;
    EXPECT_EQ(lastReply(service, c.commands), c.reply) << c.request << " " << c.response.status;
    EXPECT_THAT(service.asked, testing::Each(testing::HasSubstr(" http://")));
  }
}

TEST(Pop3Gateway, AMessageWithoutIdIsNeverMoved) {
  Service service;
  EXPECT_EQ(lastReply(service, {"DELE 3", "QUIT"}), "-ERR some deleted messages not removed");
  EXPECT_EQ(service.asked.back(), Service::kInbox);
  EXPECT_EQ(lastReply(service, {"DELE 3", "DELE 1", "QUIT"}), "-ERR some deleted messages not removed");
  EXPECT_THAT(service.lastBody, testing::HasSubstr("<D:target>\r\n<D:href>a</D:href>\r\n</D:target>"));
}

TEST(Pop3Gateway, EachLoginHasItsProviderAndASessionOfItsOwn) {
  Service service;
  Pop3Gateway gateway(service.access());
  EXPECT_EQ(gateway.dispatch("USER bob#second.TEST:80\r\n"), "+OK USER bob@second.TEST:80 set\r\n");
  EXPECT_EQ(gateway.dispatch("PASS x\r\n"), "-ERR Bad login\r\n");
  EXPECT_THAT(service.asked, testing::ElementsAre("PROPFIND http://two.test:81/cgi-bin/hmdata"));
  gateway.dispatch("USER ann#first.test\r\n");
  EXPECT_EQ(gateway.dispatch("PASS x\r\n"), "+OK Mailbox open\r\n");
  EXPECT_EQ(service.sessions, 2);
}

}  // namespace
}  // namespace Quellex
