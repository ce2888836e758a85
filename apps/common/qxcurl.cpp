#include "apps/common/qxcurl.h"

#include "engine/base/text.h"
#include "platform/file.h"
#include "platform/http.h"

namespace Quellex {
namespace {

using platform::HttpResponse;
using std::chrono::seconds;

constexpr int kErrorStatus = 22;  // libcurl's number for a status that is no success
constexpr seconds kLongestSilence(60);

platform::HttpRequest requestFor(const std::string& address, const std::string& proxy,
                                 const std::string& credentials) {
  platform::HttpRequest request{.url = address, .followRedirects = true};
  if (proxy.empty()) return request;
  const size_t colon = credentials.find(':');
  request.proxy = {.kind = platform::HttpProxyChoice::named,
                   .address = proxy,
                   .user = credentials.substr(0, colon),
                   .password = colon == credentials.npos ? "" : credentials.substr(colon + 1)};
  return request;
}

platform::Timeout limitOf(int count) { return count > 0 ? seconds(count) : platform::kForever; }

}  // namespace

int qx_sendGetRequest(const std::string& address, int connectSeconds, int totalSeconds, char* buffer,
                      int bufferSize, const std::string& userAgent, const std::string& proxy,
                      const std::string& credentials, std::stop_token stop) {
  if (bufferSize <= 0) return HttpResponse::tooLarge;
  const auto room = static_cast<size_t>(bufferSize);
  platform::HttpRequest request = requestFor(address, proxy, credentials);
  request.agent = userAgent;
  request.limits = {
      .connecting = limitOf(connectSeconds), .whole = limitOf(totalSeconds), .largestBody = room - 1};
  request.stop = std::move(stop);

  const HttpResponse response = platform::HttpSession().perform(request);
  copyStringTruncate(buffer, room, response.succeeded() ? std::string_view(response.body) : "");
  const bool refused = response.result == HttpResponse::done && !response.succeeded();
  return refused || response.status >= 400 ? kErrorStatus : response.result;
}

bool qx_downloadFile(const std::string& address, const std::string& path, const std::string& proxy,
                     const std::string& credentials, const DownloadProgressFunction& progress) {
  platform::Descriptor file = platform::openFile(path, platform::Access::overwrite);
  if (!file) return false;
  platform::HttpRequest request = requestFor(address, proxy, credentials);
  request.limits = {.connecting = kLongestSilence, .leastSpeed = 1, .slowFor = kLongestSilence};
  request.sink = [&](std::string_view bytes) { return platform::writeAll(file.get(), bytes); };
  request.progress = [&](const platform::HttpProgress& now) {
    return !progress || progress(static_cast<double>(now.expected), static_cast<double>(now.received)) == 0;
  };
  return platform::HttpSession().perform(request).succeeded() && file.reset();
}

}  // namespace Quellex
