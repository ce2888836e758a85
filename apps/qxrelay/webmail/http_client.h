#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/http.h"

namespace Quellex {

// Makes the requests of one account, over its own connection and with its own cookies. It adds
// what is not the account's business: proxy, limits, and the way to stop.
using HttpTransfer = std::function<platform::HttpResponse(platform::HttpRequest)>;

// Only these are asked: http and https.
bool isWebAddress(std::string_view url);

// The WebDAV requests of one web-mail account: answers Digest challenges (RFC 2617) and follows
// redirects. Belongs to one thread.
class HttpClient {
 public:
  explicit HttpClient(HttpTransfer transfer) : transfer_(std::move(transfer)) {}

  void setLogin(std::string user, std::string password);
  // Above 5 each request's times and last header go to standard error, above 7 all that is
  // exchanged but the bodies. Logins and cookies never do.
  void set_debug(int32_t level) { debugLevel_ = level; }

  // The reply's body. Nothing unless all of it came, with a status of 2xx. Where the service doesn't tell
  // where the body ends, all is at least `leastSize`.
  std::optional<std::string> perform(const std::string& url, const std::string& method, std::string_view body,
                                     const std::vector<std::string>& extraHeaderLines = {},
                                     size_t leastSize = 0);

  // The Authorization line that answers the challenge in these headers; empty without one.
  std::string authorize(std::string_view responseHeaders, std::string_view url,
                        const std::string& method) const;
  // Without the query; empty when the address has no path.
  static std::string request_path(std::string_view url);

 private:
  platform::HttpResponse transfer(platform::HttpRequest request, const std::string& authorization);
  void traceEnd(const platform::HttpResponse& response) const;

  const HttpTransfer transfer_;
  std::string user_;
  std::string password_;
  int32_t debugLevel_ = 0;
};

}  // namespace Quellex
