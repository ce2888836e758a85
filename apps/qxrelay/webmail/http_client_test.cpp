#include "apps/qxrelay/webmail/http_client.h"

#include <gmock/gmock.h>

namespace Quellex {
namespace {

using platform::HttpRequest;
using platform::HttpResponse;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr const char* kChallenge =
    "HTTP/1.1 401 No\r\nwww-authenticate: Digest realm=\"mail\", nonce=\"abc123\"\r\n\r\n";

HttpResponse reply(int status, std::string headers = "", std::string location = "") {
  HttpResponse response;
  response.status = status;
  response.headers = std::move(headers);
  response.location = std::move(location);
  response.body = "page";
  return response;
}

// Gets these replies in turn, and the last one for ever.
struct Client : HttpClient {
  explicit Client(std::vector<HttpResponse> replies)
      : HttpClient([this, replies](const HttpRequest& request) {
          asked.push_back(request);
          return replies[std::min(asked.size(), replies.size()) - 1];
        }) {
    setLogin("bob@example.org", "pw");
  }
  std::vector<HttpRequest> asked;
};

TEST(HttpClient, AnswersAChallenge) {
  Client client({});
  for (const char* url : {"http://h.example/a/b?q=1", "https://h.example/a/b"}) {
    EXPECT_EQ(client.authorize(kChallenge, url, "PROPFIND"),
              "Authorization: Digest username=\"bob@example.org\", realm=\"mail\", algorithm=\"MD5\", "
              "uri=\"/a/b\", "
              "nonce=\"abc123\", response=\"6b30b6992f11c5baf2285aa7748a95e0\"");
  }
  EXPECT_THAT(client.authorize("WWW-Authenticate: digest realm=r,nonce=n,qop=\"auth,auth-int\",opaque=o\r\n",
                               "http://h", "GET"),
              testing::ContainsRegex(
                  "qop=\"auth\", nc=00000001, cnonce=\"[0-9a-f]{8}\", .*uri=\"\", .*opaque=\"o\", resp"));
  EXPECT_EQ(client.authorize("WWW-Authenticate: Digest realm=r\r\n", "http://h/", "GET"), "");
  EXPECT_EQ(client.authorize("WWW-Authenticate: Basic realm=r, nonce=n\r\n", "http://h/", "GET"), "");
  client.setLogin("a\"\\b", "pw");
  EXPECT_THAT(client.authorize(kChallenge, "http://h/", "GET"), HasSubstr(R"(username="a\"\\b",)"));
}

TEST(HttpClient, EveryTryCarriesTheCallersLinesAndNoLoginGoesAlongARedirect) {
  Client client(
      {reply(401, kChallenge), reply(302, "", "http://other/b"), reply(401, kChallenge), reply(207)});
  EXPECT_EQ(client.perform("http://h/a", "BMOVE", "body", {"Destination: x"}), "page");
  ASSERT_EQ(client.asked.size(), 4u);
  EXPECT_THAT(client.asked[2].headerLines, ElementsAre("Content-Type: text/xml", "Destination: x"));
  EXPECT_THAT(client.asked[3].headerLines,
              ElementsAre(HasSubstr("uri=\"/b\""), "Content-Type: text/xml", "Destination: x"));
  EXPECT_EQ(client.asked[3].body, "body");
}

TEST(HttpClient, GivesUp) {
  const std::pair<HttpResponse, size_t> triesByReply[] = {
      {reply(401, kChallenge), 7},
      {reply(401, "X-Why: Bad Password\r\n"), 1},
      {reply(302, "", "http://h/"), 13},
      {reply(302, "", "file:///etc/passwd"), 1},
      {reply(302), 1},
      {reply(404), 1},
  };
  for (const auto& [response, tries] : triesByReply) {
    Client client({response});
    EXPECT_EQ(client.perform("http://h/", "GET", ""), std::nullopt);
    EXPECT_EQ(client.asked.size(), tries) << response.status << response.headers << response.location;
  }
}

}  // namespace
}  // namespace Quellex
