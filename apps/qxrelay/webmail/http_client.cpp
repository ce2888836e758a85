/*
 * Sends HTTP requests for webmail, follows redirects and logs in by Digest when the server asks
 * for it. `perform` drives the loop: `transfer` makes one attempt, and its status decides whether
 * to go on to a new address, to repeat with the line from `authorize`, or to stop. A body is
 * returned only when it can be taken as whole; everything else ends as nullopt. The login has to
 * be set before `perform`, since it is used when a 401 arrives. Traces go to standard error, by
 * debug level.
 */
#include "apps/qxrelay/webmail/http_client.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <map>

#include "apps/common/text_edits.h"
#include "engine/base/checksummed_text.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

using platform::HttpResponse;

// A redirect counts once, an answer to a challenge twice.
constexpr int kRetryLimit = 12;

// Without one of these the body ends with the connection, and a broken connection can't be told from a whole
// body.
bool tellsItsEnd(std::string_view headers) {
  return std::ranges::any_of(splitViews(headers, "\n"), [](std::string_view line) {
    return startsWithNoCase(line, "Content-Length:") || startsWithNoCase(line, "HTTP/2") ||
           (startsWithNoCase(line, "Transfer-Encoding:") && findNoCase(line, "chunked") != line.npos);
  });
}

// 206 is ruled out since it brings only a part. A body of at least `leastSize` bytes is accepted
// even when the headers don't tell its end; with a `leastSize` of 0 that is true of any body.
bool isWhole(const HttpResponse& response, size_t leastSize) {
  constexpr int kPartialContent = 206;
  return response.result == HttpResponse::done && response.status / 100 == 2 &&
         response.status != kPartialContent &&
         (response.body.size() >= leastSize || tellsItsEnd(response.headers));
}

// The attributes of all Digest challenges; a later one wins.
std::map<std::string, std::string> readChallenge(std::string_view headers) {
  constexpr std::string_view kField = "WWW-Authenticate:", kScheme = "digest";
  // The table holds both the defaults and the names that are understood. As each of them is
  // present from the start, the `at` calls in `authorize` can't throw.
  std::map<std::string, std::string> known = {{"realm", ""},  {"nonce", ""},  {"qop", ""},
                                              {"opaque", ""}, {"cnonce", ""}, {"algorithm", "MD5"}};
  for (std::string_view line : splitViews(headers, "\n")) {
    if (!startsWithNoCase(line, kField)) continue;
    line = trimmed(line.substr(kField.size()));
    // Compares the whole first word, so that a scheme whose name merely begins with "digest" isn't
    // taken for it. Basic challenges are skipped here.
    if (!equalNoCase(line.substr(0, line.find_first_of(" \t")), kScheme)) continue;

    for (const std::string_view piece : splitViews(line.substr(kScheme.size()), ",")) {
      const size_t equals = piece.find('=');
      if (equals == piece.npos) continue;
      std::string name(trimmed(piece.substr(0, equals))), value(trimmed(piece.substr(equals + 1)));
      // Names are compared in lower case. The blanks had to go first, as the quotes are outermost
      // only then: ` Realm="mail"` is stored as realm with the value mail.
      toLower(name);
      trim_quotes(value);
      if (known.contains(name)) {
        known[name] = value;
      } else {
        std::fprintf(stderr, "Unknown attribute name: %s with val: %s\n", name.c_str(), value.c_str());
      }
    }
  }
  return known;
}

// Backslashes come first. The other way round, those just put before the quotes would be doubled:
// a"b must become a\"b.
std::string escaped(std::string text) {
  replace_all(text, "\\", "\\\\");
  replace_all(text, "\"", "\\\"");
  return text;
}

void traceHeaders(std::string_view headers) {
  std::string shown;
  for (const std::string_view line : splitViews(headers, "\r\n", false, true)) {
    shown += platform::withoutSecrets(line) + "\n";
  }
  std::fprintf(stderr, "\tRESPHEADERS are %s\n", shown.c_str());
}

}  // namespace

bool isWebAddress(std::string_view url) {
  return startsWithNoCase(url, "http://") || startsWithNoCase(url, "https://");
}

void HttpClient::setLogin(std::string user, std::string password) {
  user_ = std::move(user);
  password_ = std::move(password);
}

// The result is empty for any final status outside 2xx, for 206, for a failed transfer and for a
// body that may be cut short.
std::optional<std::string> HttpClient::perform(const std::string& url, const std::string& method,
                                               std::string_view body,
                                               const std::vector<std::string>& extraHeaderLines,
                                               size_t leastSize) {
  platform::HttpRequest request{.method = method,
                                .url = url,
                                .headerLines = extraHeaderLines,
                                .body = body,
                                .agent = "Outlook-Express/5.5"};
  request.headerLines.insert(request.headerLines.begin(), "Content-Type: text/xml");

  HttpResponse response = transfer(request, "");
  for (int retries = 0; retries < kRetryLimit && response.result == HttpResponse::done; ++retries) {
    // A 401 that speaks of a bad password falls through to the `break`, as the same login would
    // fail again.
    if (response.status == 401 && findNoCase(response.headers, "bad password") == std::string::npos) {
      // Together with the loop's own step this counts two, so the limit of 12 allows 12 redirects
      // or 6 answers to challenges.
      ++retries;
      response = transfer(request, authorize(response.headers, request.url, method));
    } else if (response.status / 100 == 3) {
      // The login line isn't carried along to the new address; a 401 from there gets an answer
      // made for its own path. A missing or foreign location is stopped in `transfer`, which ends
      // the loop.
      request.url = response.location;
      response = transfer(request, "");
    } else {
      break;
    }
    if (debugLevel_ > 7) traceHeaders(response.headers);
  }
  if (debugLevel_ > 5) traceEnd(response);
  if (!isWhole(response, leastSize)) return std::nullopt;
  // A member isn't moved by a plain `return`, so without `std::move` the body would be copied.
  return std::move(response.body);
}

// Takes the request by value: the authorization and the trace are added to a copy, and the
// caller's request stays fit for the next try.
HttpResponse HttpClient::transfer(platform::HttpRequest request, const std::string& authorization) {
  if (!authorization.empty()) request.headerLines.insert(request.headerLines.begin(), authorization);
  if (debugLevel_ > 7) {
    request.trace = [](std::string_view line) { std::fprintf(stderr, "%s\n", std::string(line).c_str()); };
  }
  HttpResponse response;
  // This result stands when the address is neither http nor https, which also covers addresses
  // that a redirect names. Nothing is sent then.
  response.result = HttpResponse::forbiddenProtocol;
  if (isWebAddress(request.url)) response = transfer_(std::move(request));
  if (debugLevel_ > 5 && response.result != HttpResponse::done) {
    std::fprintf(stderr, "curl_easy_perform error is %d\n", response.result);
  }
  return response;
}

void HttpClient::traceEnd(const HttpResponse& response) const {
  const auto seconds = [](std::chrono::duration<double> time) { return time.count(); };
  std::fprintf(stderr,
               "CURLINFO_TOTAL_TIME: %g\nCURLINFO_STARTTRANSFER_TIME: %g\nCURLINFO_CONNECT_TIME: %g\n",
               seconds(response.total), seconds(response.untilFirstByte), seconds(response.untilConnected));
  traceHeaders(response.headers);
}

// Gives the whole header line, or nothing when the challenge lacks realm or nonce; `perform` then
// repeats the request without a login. The password enters only as part of a hash.
std::string HttpClient::authorize(std::string_view responseHeaders, std::string_view url,
                                  const std::string& method) const {
  const auto challenge = readChallenge(responseHeaders);
  const std::string &realm = challenge.at("realm"), &nonce = challenge.at("nonce");
  const std::string &qop = challenge.at("qop"), &opaque = challenge.at("opaque");
  if (realm.empty() || nonce.empty()) return {};

  const std::string uri = request_path(url);
  const std::string count = "00000001";  // no nonce is used twice
  const std::string cnonce = formatString("%8x", static_cast<unsigned>(std::time(nullptr)));
  // With a qop the hashed text is HA1:nonce:00000001:cnonce:qop:HA2, without one the older
  // HA1:nonce:HA2. The count and cnonce hashed here must be the same that the header line names
  // below, or the server can't arrive at the same response.
  const std::string protection = qop.empty() ? "" : count + ":" + cnonce + ":" + qop + ":";
  const std::string response = md5Hex(md5Hex(user_ + ":" + realm + ":" + password_) + ":" + nonce + ":" +
                                      protection + md5Hex(method + ":" + uri));

  const auto field = [](const std::string& name, const std::string& value) {
    return ", " + name + "=\"" + value + "\"";
  };
  // The name is escaped only for the quoted field; the hash above uses it as it is.
  std::string line = "Authorization: Digest username=\"" + escaped(user_) + "\"" + field("realm", realm);
  // By the Digest standard `nc` stands without quotes, so it doesn't go through `field`.
  if (!qop.empty()) line += field("qop", qop) + ", nc=" + count + field("cnonce", cnonce);
  line += field("algorithm", challenge.at("algorithm")) + field("uri", uri) + field("nonce", nonce);
  if (!opaque.empty()) line += field("opaque", opaque);
  return line + field("response", response);
}

std::string HttpClient::request_path(std::string_view url) {
  if (!isWebAddress(url)) return {};
  url = url.substr(0, url.find('?'));
  const size_t path = url.find('/', url.find("//") + 2);
  return path == url.npos ? std::string() : std::string(url.substr(path));
}

}  // namespace Quellex
