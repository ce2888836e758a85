#include "engine/update/http_transport.h"

#include <algorithm>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "platform/host_name.h"

namespace Quellex {
namespace {

constexpr int kProxyWantsLogin = 407;

// In the order in which they are tried.
constexpr std::pair<std::string_view, unsigned> kSchemes[] = {{"negotiate", platform::kNegotiateLogin},
                                                              {"ntlm", platform::kNtlmLogin},
                                                              {"digest", platform::kDigestLogin},
                                                              {"basic", platform::kBasicLogin}};

void setProxyCredentials(platform::HttpProxyChoice& proxy, std::string_view credentials) {
  const size_t colon = credentials.find(':');
  proxy.user = credentials.substr(0, colon);
  if (colon != std::string_view::npos) proxy.password = credentials.substr(colon + 1);
}

}  // namespace

int QXHttpTransport::sendRequest(platform::HttpRequest request, platform::HttpResponse& response) {
  using platform::HttpProxyChoice;
  const bool named = !settings_.proxy_host.empty();
  const platform::Deadline deadline(request.limits.whole);
  request.proxy = {named ? HttpProxyChoice::named : HttpProxyChoice::environment, settings_.proxy_host};
  request.followRedirects = true;
  response = session_.perform(request);

  if (named && !settings_.proxy_userpwd.empty()) {
    setProxyCredentials(request.proxy, settings_.proxy_userpwd);
    for (const unsigned scheme : listProxyAuthSchemes(response.proxySchemes)) {
      if (response.status != kProxyWantsLogin) break;
      request.proxy.schemes = scheme;
      request.limits.whole = deadline.remaining();
      response = session_.perform(request);
    }
  }

  if (!response.succeeded()) logFailure(request, response);
  return response.result == platform::HttpResponse::done ? 0 : kTransportErrors + response.result;
}

void QXHttpTransport::logFailure(const platform::HttpRequest& request,
                                 const platform::HttpResponse& response) const {
  const UrlParts url = parseUrl(request.url);  // without a login or an id that it may hold
  const std::string path(url.path), host(url.host);
  // A fresh installation names no servers yet, so this happens for each rule file and is no fault.
  if (platform::isInvalidHost(host)) {
    debugLog(log_, 8, "HTTP %s of %s is not sent: %s stands for no server\n", request.method.c_str(),
             path.c_str(), host.c_str());
    return;
  }
  debugLog(log_, 5, "HTTP %s of %s at %s failed: %s\n", request.method.c_str(), path.c_str(), host.c_str(),
           response.problem().c_str());
}

std::vector<unsigned> QXHttpTransport::listProxyAuthSchemes(unsigned offered) const {
  const auto names = splitViews(settings_.proxy_authtype, ",");
  auto isNamed = [&](std::string_view scheme) {
    return std::ranges::any_of(names, [&](auto name) { return equalNoCase(trimmed(name), scheme); });
  };
  const bool all = isBlank(settings_.proxy_authtype) || isNamed("auto");
  std::vector<unsigned> schemes;
  for (const auto& [name, scheme] : kSchemes) {
    if ((offered & scheme) && (all || isNamed(name))) schemes.push_back(scheme);
  }
  return schemes;
}

}  // namespace Quellex
