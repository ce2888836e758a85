// How requests travel: addresses, limits, identity and cipher.
#include "engine/update/xml_rpc.h"

#include <algorithm>

#include "engine/base/blowfish.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/site_settings.h"
#include "engine/base/version.h"
#include "engine/update/http_transport.h"
#include "engine/update/statistics_files.h"
#include "engine/update/xml_rpc_text.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

constexpr uint64_t kLargestMessage = 1 << 20;
constexpr uint64_t kLargestFile = 64 << 20;
constexpr auto kLongestTransfer = 10min;

std::chrono::seconds timeoutOf(const EngineSettings::Server& server) {
  return server.sntimeout < 1 ? 5s : std::chrono::seconds(server.sntimeout);
}

std::string joined(std::string ours, const std::string& clients) {
  return clients.empty() ? ours : ours + ';' + clients;
}
std::string productName(const EngineSettings::Server& server) {
  return joined("VARAV", server.client_product);
}
std::string productVersion(const EngineSettings::Server& server) {
  return joined(kEngineVersion, server.client_product_version);
}

std::string buildControl(std::string_view method, QXRpcValue parameter,
                         const EngineSettings::Server& server) {
  QXRpcValue& control = parameter.member("control");
  control.member("productid") = server.productid.empty() ? "fakeproductid" : server.productid;
  control.member("pname") = productName(server);
  control.member("pver") = productVersion(server);
  if (server.network_readonly) control.member("skipUpdate") = 1;
  return buildMethodCall(method, parameter);
}

}  // namespace

uint32_t elapsedValue(uint64_t microseconds, uint64_t replyBytes) {
  for (int i = 0; i < 3 && replyBytes > 10'000; ++i) replyBytes /= 10;
  return static_cast<uint32_t>(microseconds / std::max<uint64_t>(replyBytes, 1));
}

bool QXXmlRpc::tellProgress(int ruleFile, const platform::HttpProgress& progress) const {
  auto count = [](uint64_t bytes) { return static_cast<int>(std::min<uint64_t>(bytes, INT32_MAX)); };
  const auto [function, userData] = *progress_.get();
  return !function || function(userData, ruleFile, count(progress.expected), count(progress.received),
                               count(progress.toSend), count(progress.sent)) == 0;
}

platform::HttpRequest QXXmlRpc::requestTo(std::string url, Load load, const EngineSettings& settings,
                                          int ruleFile) const {
  const auto& server = settings.server;
  platform::HttpRequest request{.url = std::move(url),
                                .agent = productName(server) + '-' + productVersion(server),
                                .stop = stopToken()};
  if (load == Load::message) {
    request.limits = {.whole = timeoutOf(server), .largestBody = kLargestMessage};
  } else {
    request.limits = {.connecting = timeoutOf(server),
                      .whole = kLongestTransfer,
                      .leastSpeed = static_cast<uint32_t>(server.low_speed_limit),
                      .slowFor = std::chrono::seconds(server.low_speed_time),
                      .largestBody = kLargestFile};
  }
  if (ruleFile != 0) request.progress = [=, this](const auto& now) { return tellProgress(ruleFile, now); };
  return request;
}

// The response is empty unless the result is 0.
int QXXmlRpc::send(platform::HttpRequest request, const EngineSettings& settings,
                   std::string& response) const {
  if (request.body) request.method = "POST";
  response.clear();
  platform::HttpResponse answer;
  if (const int error = QXHttpTransport(settings.server, log_).sendRequest(std::move(request), answer))
    return error;
  if (!answer.succeeded()) return QX_ERR_NETWORK;
  response = std::move(answer.body);
  return QX_OK;
}

// For requests that are made for the sake of the answer.
int QXXmlRpc::ask(platform::HttpRequest request, const EngineSettings& settings,
                  std::string& response) const {
  const int result = send(std::move(request), settings, response);
  return result == QX_OK && response.empty() ? int{QX_ERR_NETWORK} : result;
}

int QXXmlRpc::fetch(std::string& response, const std::string& url, Load load, int ruleFile) const {
  const auto settings = settings_.get();
  const int result = ask(requestTo(url, load, *settings, ruleFile), *settings, response);
  if (load == Load::message) debugLog(log_, 7, "response is\r\n::%s::\r\n", response.c_str());
  return result;
}

int QXXmlRpc::download(std::string& response, const std::string& url) const {
  return fetch(response, url, Load::file);
}

int QXXmlRpc::httpGet(std::string& response, const std::string& path, const std::string& url) const {
  if (path.empty()) return fetch(response, url, Load::message);
  std::string content;
  const int result = download(content, url);
  if (result != QX_OK || writeStringToFile(content, path)) return result;
  debugLog(log_, 1, "The download could not be written to %s\n", path.c_str());
  return QX_ERR_NETWORK;
}

int QXXmlRpc::httpPost(std::string_view body, const std::string& url, std::string& response,
                       platform::Timeout limit) const {
  const auto settings = settings_.get();
  platform::HttpRequest request = requestTo(url, Load::message, *settings);
  request.body = body;
  request.limits.whole = std::min(request.limits.whole, limit);
  const int result = ask(std::move(request), *settings, response);
  debugLog(log_, 7, "response is\r\n::%s::\r\n", response.c_str());
  return result;
}

void QXXmlRpc::uploadFiles(const std::filesystem::path& folder, const std::string& url,
                           std::string_view prefix) const {
  for (const std::filesystem::path& file : listStatisticsFiles(folder, prefix)) {
    const std::string content = readFile(file).value_or("");
    if (content.empty()) continue;  // its name is taken, its content still to come
    debugLog(log_, 7, "Uploading file :%s: postdata size %zu bytes\r\n", file.c_str(), content.size());
    const auto settings = settings_.get();
    platform::HttpRequest request = requestTo(url, Load::file, *settings);
    request.body = content;
    std::string response;
    const int result = send(std::move(request), *settings, response);
    if (result == kTransferStopped) return;
    if ((result == QX_OK || isOldStatisticsFile(file)) && !platform::removeFile(file))
      debugLog(log_, 8, "QXXmlRpc module: could not remove temporary file\n");
  }
}

QXXmlRpc::Reply QXXmlRpc::execute(Call call) const {
  const auto settings = settings_.get();
  const auto& server = settings->server;
  const bool secure = server.use_https && call.plainServer.empty();
  std::string host = call.plainServer;
  if (host.empty() && server.snhost.empty() && !secure) host = *chosenServer_.get();
  if (host.empty()) host = server.hostInUse;
  const std::string url = (secure ? "https://" : "http://") + host + "/rpc.html";

  std::string body = buildControl(call.method, std::move(call.parameter), server);
  debugLog(log_, 7, "%s ::%s::\r\n", url.c_str(), body.c_str());
  const std::string key(site_.rpcKey.begin(), site_.rpcKey.end());
  BlowfishCipher cipher;
  cipher.paddingMode = BlowfishCipher::Padding::zeros;
  cipher.encryptInPlace(body, key);

  platform::HttpRequest request = requestTo(url + "?e=bl", call.load, *settings, call.ruleFile);
  request.body = body;
  request.limits.whole = std::min(request.limits.whole, call.limit);
  std::string response;
  const int64_t start = platform::monotonicMicroseconds();
  const int sent = ask(std::move(request), *settings, response);
  if (sent != QX_OK) return {QX_ERR_NETWORK, sent == QX_ERR_NETWORK ? 0 : sent};

  Reply reply;
  reply.elapsed = elapsedValue(platform::monotonicMicroseconds() - start, response.size());
  if (!secure) cipher.decryptInPlace(response, key);
  debugLog(log_, 7, "response is\r\n::%s::\r\n", response.c_str());
  if (parseMethodResponse(reply.value, response)) return reply;
  debugLog(log_, 6, "response is not valid XML-RPC\r\n");
  debugLog(log_, 6, "Orig response is\r\n::%s::\r\n", response.c_str());
  return {QX_ERR_NETWORK};
}

}  // namespace Quellex
