#pragma once

#include <vector>

#include "engine/options/settings.h"
#include "platform/http.h"

namespace Quellex {

class QXLog;

// The code of a request that failed is this plus libcurl's number.
inline constexpr int kTransportErrors = 12000;
inline constexpr int kTransferStopped = kTransportErrors + platform::HttpResponse::stopped;

// Carries requests of the engine the way that its options say: through `proxy_host` with its
// login, else through the proxy of the environment. It follows redirects. Belongs to one thread.
class QXHttpTransport {
 public:
  // Both must outlive it.
  QXHttpTransport(const EngineSettings::Server& settings, QXLog& log) : settings_(settings), log_(log) {}

  // Returns 0 when the exchange was completed, whatever the status; else the code, with one line
  // in the log. A proxy that asks for a login is tried with each scheme that both sides know.
  int sendRequest(platform::HttpRequest request, platform::HttpResponse& response);

 private:
  void logFailure(const platform::HttpRequest& request, const platform::HttpResponse& response) const;
  std::vector<unsigned> listProxyAuthSchemes(unsigned offered) const;

  const EngineSettings::Server& settings_;
  QXLog& log_;
  platform::HttpSession session_;
};

}  // namespace Quellex
