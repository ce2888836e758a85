#pragma once

#include <stop_token>
#include <string>

namespace Quellex::admin {

// How this program reaches the web.
struct WebProxy {
  bool ProxyInUse = false;
  std::string ProxyServer = {};
  std::string ProxyPort = {};
  std::string ProxyUserName = {};
  std::string ProxyPassword = {};  // in the clear
};

// One GET request. It blocks: make it on a worker.
class CurlRequest {
 public:
  explicit CurlRequest(WebProxy proxy) : proxy_(std::move(proxy)) {}

  int timeout = 300;  // seconds
  int connectTimeout = 10;
  int bufferSize = 80'000;

  // `host` may end with the beginning of the path.
  void GetRequest(const std::string& host, bool secure, const std::string& page, std::stop_token stop = {});

  // The body, filled up to `bufferSize` with zero bytes.
  const std::string& Response() const { return response_; }
  // 0, or what qx_sendGetRequest() failed with.
  int errorCode() const { return errorCode_; }

 private:
  WebProxy proxy_;
  std::string response_;
  int errorCode_ = 0;
};

}  // namespace Quellex::admin
