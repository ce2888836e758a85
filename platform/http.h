#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/clock.h"

// The one HTTP client. It speaks http and https and nothing else. Certificate and host name
// are always checked, against the system's roots or the file that $SSL_CERT_FILE names.
namespace Quellex::platform {

// A header line as a log may show it: logins and cookies are masked.
std::string withoutSecrets(std::string_view line);

// Ways to log in at a proxy; several are joined by "|".
enum HttpLoginScheme : unsigned {
  kBasicLogin = 1,
  kDigestLogin = 2,
  kNegotiateLogin = 4,
  kNtlmLogin = 8,
  kAnyLogin = 15,
};

struct HttpProxyChoice {
  enum Kind { none, environment, named } kind = none;
  // The rest counts for a named proxy only.
  std::string address{};  // "host:port"
  std::string user{};     // empty: no login
  std::string password{};
  // Of several, the safest that the proxy offers is taken.
  unsigned schemes = kAnyLogin;
};

struct HttpLimits {
  Timeout connecting = kForever;  // looking up the name and the TLS handshake included
  Timeout whole = kForever;       // redirects included
  // The request ends when it was slower than so many bytes a second for that long. 0: never.
  uint32_t leastSpeed = 0;
  std::chrono::seconds slowFor{0};
  uint64_t largestBody = std::numeric_limits<uint64_t>::max();
};

// In bytes of the bodies; what is not known yet is 0.
struct HttpProgress {
  uint64_t expected = 0;
  uint64_t received = 0;
  uint64_t toSend = 0;
  uint64_t sent = 0;
};

// The functions are called on the thread that makes the request. What one of them throws ends
// the request and comes out of perform().
struct HttpRequest {
  std::string method = "GET";  // goes out as it is written
  std::string url{};
  std::vector<std::string> headerLines{};  // "Name: value"; an empty line is left out
  // Sent with any method, and with no Content-Type but that of the header lines.
  std::optional<std::string_view> body{};
  std::string agent{};
  HttpProxyChoice proxy{};
  HttpLimits limits{};
  // Up to ten, and never from https to http. Unless the status is 307 or 308, a GET without
  // body follows.
  bool followRedirects = false;

  // Takes the body piece by piece, in place of HttpResponse::body; also that of a 404. False
  // ends the request with `sinkFailed`.
  std::function<bool(std::string_view bytes)> sink{};
  // Called as bytes move, and about once a second while none do. False ends the request with
  // `stopped`.
  std::function<bool(const HttpProgress&)> progress{};
  // Gets lines without their end: "* " and a remark, "> " and a header line that was sent, "< "
  // and one that came. All have passed withoutSecrets().
  std::function<void(std::string_view line)> trace{};
  // Lets another thread end the request at once with `stopped`, also while a name is looked up.
  std::stop_token stop{};
};

struct HttpResponse {
  // Some of libcurl's result numbers; any other of them can come, too.
  enum Result {
    done = 0,  // the exchange is complete, whatever the status
    forbiddenProtocol = 1,
    badUrl = 3,
    unknownProxy = 5,
    unknownHost = 6,
    noConnection = 7,
    sinkFailed = 23,
    timedOut = 28,
    stopped = 42,
    badRequest = 43,  // a line break in the method, the agent or a header line
    tooManyRedirects = 47,
    badCertificate = 60,
    tooLarge = 63,
  };

  int result = done;
  int status = 0;             // 0 without an answer; the proxy's when it refused a tunnel
  std::string headers;        // of the last answer: status line and header lines, with their ends
  std::string body;           // after a failure as much as came
  std::string location;       // where a redirect that was not followed leads, as a whole URL
  unsigned proxySchemes = 0;  // those that the proxy offered with the status 407

  // Of the last transfer: all of it, until its first byte came, until it was connected.
  Timeout total{};
  Timeout untilFirstByte{};
  Timeout untilConnected{};

  // A redirect has turned the request into a GET before anybody took its body. Not so a 303, which says
  // where the answer to that body is.
  bool bodyLost = false;

  // Complete, no redirect or error, and what was to be sent has arrived.
  bool succeeded() const { return result == done && status / 100 == 2 && !bodyLost; }
  // What went wrong, for a log: it holds no address and no secret.
  std::string problem() const;
};

// Makes requests, one after the other, over the connection and with the cookies that the
// earlier ones left. Belongs to one thread at a time; sessions share nothing.
class HttpSession {
 public:
  HttpSession();
  ~HttpSession();
  HttpSession(const HttpSession&) = delete;
  HttpSession& operator=(const HttpSession&) = delete;

  HttpResponse perform(const HttpRequest& request);

 private:
  struct Handles;
  class Transfer;

  std::unique_ptr<Handles> handles_;
};

}  // namespace Quellex::platform
