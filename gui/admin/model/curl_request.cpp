#include "gui/admin/model/curl_request.h"

#include "apps/common/qxcurl.h"
#include "gui/common/procedures.h"
#include "platform/code_page.h"

namespace Quellex::admin {

void CurlRequest::GetRequest(const std::string& host, bool secure, const std::string& page,
                             std::stop_token stop) {
  std::string server, credentials;
  if (proxy_.ProxyInUse) {
    server = proxy_.ProxyServer + (proxy_.ProxyPort.empty() ? "" : ":" + proxy_.ProxyPort);
    if (!proxy_.ProxyUserName.empty()) {
      credentials = platform::windows1252FromUtf8(proxy_.ProxyUserName + ":" + proxy_.ProxyPassword);
    }
  }
  response_.assign(static_cast<size_t>(bufferSize), '\0');
  errorCode_ = qx_sendGetRequest((secure ? "https://" : "http://") + host + page, connectTimeout, timeout,
                                 response_.data(), bufferSize, "QXPlenar" + ownRelease(), server, credentials,
                                 std::move(stop));
}

}  // namespace Quellex::admin
