#pragma once

#include <map>
#include <string>
#include <vector>

#include "apps/qxrelay/webmail/pop3_gateway.h"

namespace Quellex {

// A web-mail service without a network: it answers from a table and keeps what it was asked.
// Its inbox begins with the messages "a" and "b", and one without an id.
struct TestService {
  static constexpr const char* kLogin = "PROPFIND http://one.test/svcs/webmail/httpmail.asp";
  static constexpr const char* kFolders = "PROPFIND http://h/";
  static constexpr const char* kInbox = "PROPFIND http://h/inbox/";
  static constexpr const char* kFirstMessage = "GET http://h/inbox/a";
  static constexpr const char* kMove = "BMOVE http://h/inbox/";

  static platform::HttpResponse reply(int status, std::string body = "", int result = 0) {
    platform::HttpResponse response;
    response.result = result;
    response.status = status;
    response.body = std::move(body);
    return response;
  }

  WebmailAccess access() {
    const auto transfer = [this](const platform::HttpRequest& request) {
      const std::string line = request.method + " " + request.url;
      asked.push_back(line);
      lastBody = *request.body;
      // An unknown line is tested for first, because operator[] alone would add an empty reply to
      // the table.
      return replies.contains(line) ? replies[line] : reply(404, "Not found");
    };
    return {.site = {.domain1 = "first.test",
                     .host1 = "one.test",
                     .domain2 = "Second.test",
                     .host2 = "two.test:81"},
            .newSession = [this, transfer] {
              ++sessions;
              return transfer;
            }};
  }

  // The text of message "a" mixes bare and CRLF line ends and has lines that begin with a dot,
  // which POP3 must double. The third id contains a line break.
  std::map<std::string, platform::HttpResponse> replies = {
      {kLogin, reply(207, "<hm:msgfolderroot>http://h/</hm:msgfolderroot>")},
      {kFolders,
       reply(207,
             "<D:response><D:href>http://h/inbox/</D:href></D:response>"
             "<D:response><D:href>http://h/bin/</D:href><hm:special>deleteditems</hm:special></D:response>")},
      {kInbox, reply(207,
                     "<D:response><D:id>a</D:id><D:getcontentlength>10</D:getcontentlength></D:response>"
                     "<D:response><D:id>b</D:id><D:getcontentlength>20</D:getcontentlength></D:response>"
                     "<D:response><D:id>c\r\n+OK</D:id></D:response>")},
      {kFirstMessage, reply(200, "To: a\n\n.\none\r\n.two")},
      {kMove, reply(201)},
  };
  std::vector<std::string> asked;
  std::string lastBody;
  int sessions = 0;
};

}  // namespace Quellex
