/*
 * Runs HttpSession against small test servers and checks both what perform() returns and what
 * reached the server. A handler gets the request and returns the whole answer as text;
 * sayNothing() returns none, so the client waits until a limit or a stop ends the request. A named
 * session shows what lasts from one request to the next, while a temporary HttpSession() starts
 * with no connection, cookie or login of an earlier one.
 */
#include "platform/http.h"

#include <stdexcept>

#include "gmock/gmock.h"
#include "platform/sync.h"
#include "platform/test_http_server.h"

namespace Quellex::platform {
namespace {

using namespace std::chrono_literals;
using Server = TestHttpServer;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

std::string sayHello(const Server::Request&) { return Server::reply("hello"); }
std::string sayNothing(const Server::Request&) { return {}; }

TEST(Http, SendsTheRequestAsWrittenAndKeepsConnectionAndCookies) {
  Server server([](const auto&) { return Server::reply("<ok/>", 207, "Set-Cookie: visit=1\r\n"); });
  HttpSession session;
  // The body has a zero byte in its middle, so its length must come from the view and not from a
  // terminator. The empty header line must not end the header early.
  const HttpResponse response = session.perform({.method = "PROPFIND",
                                                 .url = server.url("/a?b=1"),
                                                 .headerLines = {"Content-Type: text/xml", "", "Depth: 0"},
                                                 .body = std::string_view("a\0b", 3),
                                                 .agent = "Test/1"});
  EXPECT_TRUE(response.succeeded());
  EXPECT_EQ(response.status, 207);
  EXPECT_EQ(response.body, "<ok/>");
  EXPECT_THAT(response.headers, HasSubstr("Set-Cookie: visit=1\r\n"));
  EXPECT_GT(response.total, 0us);
  // An empty body is still a body: it is announced with Content-Length: 0, unlike the GET below,
  // which has none.
  session.perform({.method = "POST", .url = server.url(), .body = ""});
  session.perform({.url = server.url()});
  HttpSession().perform({.url = server.url()});

  const auto seen = server.requests();
  ASSERT_EQ(seen.size(), 4u);
  EXPECT_EQ(seen[0].line(), "PROPFIND /a?b=1");
  EXPECT_EQ(seen[0].body, std::string("a\0b", 3));
  EXPECT_THAT(seen[0].head, AllOf(HasSubstr("Content-Type: text/xml\r\n"), HasSubstr("Depth: 0\r\n"),
                                  HasSubstr("User-Agent: Test/1\r\n")));
  EXPECT_THAT(seen[1].head, AllOf(HasSubstr("Content-Length: 0"), Not(HasSubstr("Content-Type"))));
  // The cookie stays with the session, but header lines belong to one request: Depth must not come
  // again.
  EXPECT_THAT(seen[2].head, AllOf(HasSubstr("GET /"), HasSubstr("Cookie: visit=1"), Not(HasSubstr("Depth"))));
  EXPECT_THAT(seen[3].head, Not(HasSubstr("Cookie")));
  // One connection for the three requests of the named session and one for the temporary session.
  EXPECT_EQ(server.connections(), 2);
}

TEST(Http, SomeRequestsReachNobodyAlsoNoProxy) {
  // Named as the proxy in every case, so a request that went out by mistake would show up here as
  // a connection.
  Server proxy(sayHello);
  // A proxy would look up names itself, so names under .invalid have to be refused before it is
  // asked. The second URL hides that ending behind a user, capitals, a final dot and a port.
  const std::pair<HttpRequest, int> cases[] = {
      {{.url = "http://rules.quellex.invalid/"}, HttpResponse::unknownHost},
      {{.url = "https://user@A.Invalid.:8443/x"}, HttpResponse::unknownHost},
      {{.url = "file:///etc/passwd"}, HttpResponse::forbiddenProtocol},
      {{.url = "ftp://example.org/"}, HttpResponse::forbiddenProtocol},
      {{.url = ""}, HttpResponse::badUrl},
      {{.url = "http://example.org/", .headerLines = {"A: b\r\nC: d"}}, HttpResponse::badRequest},
  };
  // Copies each case, since the list is const and the proxy is still to be filled in.
  for (auto [request, result] : cases) {
    request.proxy = {HttpProxyChoice::named, proxy.host()};
    EXPECT_EQ(HttpSession().perform(request).result, result) << request.url;
  }
  EXPECT_EQ(proxy.connections(), 0);
}

TEST(Http, FollowsRedirectsOnlyWhenAskedAndWhereItMay) {
  Server server([](const Server::Request& request) {
    auto to = [](const std::string& place, int status = 302) {
      return Server::reply("moved", status, "Location: " + place + "\r\n");
    };
    // line() is the method and the path, as in "POST /found", so the end is compared. This place
    // is relative: "end" seen from /found is /end.
    if (request.line().ends_with("/found")) return to("end");
    if (request.line().ends_with("/taken")) return to("/end", 303);
    if (request.line().ends_with("/again")) return to("/end", 307);
    if (request.line().ends_with("/nowhere")) return Server::reply("moved", 302);
    if (request.line().ends_with("/round")) return to("/round");
    if (request.line().ends_with("/file")) return to("file:///etc/passwd");
    if (request.line().ends_with("/nobody")) return to("http://a.invalid/");
    // Echoes method, path and body, which shows what a redirect made of the request: "POST /end!"
    // means that all was kept.
    return Server::reply(request.line() + request.body);
  });
  EXPECT_EQ(HttpSession().perform({.url = server.url("/found")}).location, server.url("/end"));

  // Path, result, what the sink gets, and succeeded(). After /found the 302 has turned the POST
  // into a GET and its body "!" is lost, so the request is done but has not succeeded. After
  // /taken the 303 makes the same GET a success.
  const std::tuple<const char*, int, const char*, bool> cases[] = {
      {"/found", HttpResponse::done, "GET /end", false},
      {"/taken", HttpResponse::done, "GET /end", true},
      {"/again", HttpResponse::done, "POST /end!", true},
      {"/nowhere", HttpResponse::done, "", false},
      {"/round", HttpResponse::tooManyRedirects, "", false},
      {"/file", HttpResponse::forbiddenProtocol, "", false},
      {"/nobody", HttpResponse::unknownHost, "", false},
  };
  for (const auto& [path, result, body, succeeds] : cases) {
    std::string taken;
    HttpRequest request{.method = "POST", .url = server.url(path), .body = "!", .followRedirects = true};
    // Gets the body of the final answer only: "moved", the body of the redirects, must never
    // arrive here, not even for /nowhere, which has no Location to follow.
    request.sink = [&](std::string_view bytes) { return taken += bytes, true; };
    const HttpResponse response = HttpSession().perform(request);
    EXPECT_EQ(response.result, result) << path;
    EXPECT_EQ(response.succeeded(), succeeds) << path;
    EXPECT_EQ(taken, body);
  }
}

// The variable http_proxy counts for the whole process, so it is removed again before the checks.
// The no_proxy variables go first, or the settings of the machine could lead past the proxy.
TEST(Http, UsesTheProxyThatIsChosenAndTracesNoPassword) {
  Server server(sayHello);
  Server proxy([](const Server::Request& request) {
    // Only a request with this login gets through; any other is told that Basic is wanted.
    if (request.head.find("Basic YW5uOnNlY3JldA==") != std::string::npos) return Server::reply("by proxy");
    return Server::reply("who?", 407, "Proxy-Authenticate: Basic realm=\"r\"\r\n");
  });
  ::setenv("http_proxy", ("http://ann:secret@" + proxy.host()).c_str(), 1);
  ::unsetenv("no_proxy");
  ::unsetenv("NO_PROXY");
  // Collects the lines of all four requests, so the check at the end covers the login from the
  // environment as well as the named one.
  std::string trace;
  auto through = [&](const HttpProxyChoice& choice) {
    return HttpSession().perform(
        {.url = server.url(), .proxy = choice, .trace = [&](std::string_view line) { trace += line; }});
  };
  // The default kind is none: the request goes straight to the server although http_proxy is set.
  EXPECT_EQ(through({}).body, "hello");
  EXPECT_EQ(through({HttpProxyChoice::environment}).body, "by proxy");
  EXPECT_EQ(through({HttpProxyChoice::named, proxy.host(), "ann", "secret"}).body, "by proxy");
  const HttpResponse refused = through({HttpProxyChoice::named, proxy.host()});
  ::unsetenv("http_proxy");
  EXPECT_EQ(refused.status, 407);
  EXPECT_EQ(refused.proxySchemes, kBasicLogin);
  // The password must be missing both as plain text and in its encoded form, whose first letters
  // are looked for.
  EXPECT_THAT(trace, AllOf(HasSubstr("> Proxy-Authorization: ***"), HasSubstr("< HTTP/1.1 407"),
                           Not(HasSubstr("secret")), Not(HasSubstr("YW5u"))));
}

TEST(Http, EndsAtItsLimits) {
  Server silent(sayNothing);
  EXPECT_EQ(HttpSession().perform({.url = silent.url(), .limits = {.whole = 50ms}}).result,
            HttpResponse::timedOut);
  // No bytes for one second is less than one byte a second, so this ends without a limit on the
  // whole time.
  EXPECT_EQ(HttpSession().perform({.url = silent.url(), .limits = {.leastSpeed = 1, .slowFor = 1s}}).result,
            HttpResponse::timedOut);

  // With the first start the header is complete and the endless lines are body; with the second
  // they are still header lines. Both must count against largestBody, or a server could fill the
  // memory with a header. A line has 1008 bytes, so about a hundred of them reach the limit.
  for (const char* start : {"HTTP/1.1 200 OK\r\n\r\n", "HTTP/1.1 200 OK\r\n"}) {
    Server endless([start](const Server::Request& request) {
      request.connection->send(start);
      while (request.connection->send("Line: " + std::string(1000, 'x') + "\r\n") > 0) continue;
      return std::string();
    });
    EXPECT_EQ(HttpSession().perform({.url = endless.url(), .limits = {.largestBody = 100'000}}).result,
              HttpResponse::tooLarge);
  }
  Server server(sayHello);
  // "hello" has exactly 5 bytes: the limit itself is still allowed.
  EXPECT_TRUE(HttpSession().perform({.url = server.url(), .limits = {.largestBody = 5}}).succeeded());
}

TEST(Http, ItsFunctionsCanEndARequest) {
  Server server(sayHello);
  HttpSession session;
  EXPECT_EQ(session.perform({.url = server.url(), .sink = [](auto) { return false; }}).result,
            HttpResponse::sinkFailed);
  // Lets the request go on while nothing has come and returns false with the first byte.
  auto untilTheFirstByte = [](const HttpProgress& progress) { return progress.received == 0; };
  EXPECT_EQ(session.perform({.url = server.url(), .progress = untilTheFirstByte}).result,
            HttpResponse::stopped);
  // The return type has to be written: a body that only throws would give void, which doesn't fit
  // a sink.
  auto fail = [](auto) -> bool { throw std::runtime_error("full"); };
  EXPECT_THROW(session.perform({.url = server.url(), .sink = fail}), std::runtime_error);
  // The same session must still work after three requests that were broken off, one of them by an
  // exception.
  EXPECT_EQ(session.perform({.url = server.url()}).body, "hello");
}

// The event is set by the handler, so the stop comes when the request has reached the server and
// the client is waiting for its answer. The event is declared before the server and the client
// last, so that each outlives those who use it.
TEST(Http, AnotherThreadStopsARequest) {
  Event asked;
  Server silent([&](const auto&) { return asked.set(), std::string(); });
  int result = 0;
  std::jthread client([&](std::stop_token stop) {
    result = HttpSession().perform({.url = silent.url(), .stop = stop}).result;
  });
  asked.wait();
  client.request_stop();
  // Only after the join may this thread read the result that the client has written.
  client.join();
  EXPECT_EQ(result, HttpResponse::stopped);
}

}  // namespace
}  // namespace Quellex::platform
