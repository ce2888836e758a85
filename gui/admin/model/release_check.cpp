#include "gui/admin/model/release_check.h"

#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "platform/code_page.h"

namespace Quellex::admin {
namespace {

constexpr std::string_view kSilenced = "last_upgrade_notification";

enum class Order { older, same, newer, unknown };

Order compare(std::string_view release, std::string_view other) {
  const auto parts = splitViews(release, ".");
  const auto otherParts = splitViews(other, ".");
  for (size_t i = 0; i < 3; ++i) {
    if (i >= parts.size() || i >= otherParts.size()) return Order::unknown;
    const auto part = wholeNumber(parts[i]);
    const auto otherPart = wholeNumber(otherParts[i]);
    if (!part || !otherPart) return Order::unknown;
    if (*part != *otherPart) return *part > *otherPart ? Order::newer : Order::older;
  }
  return Order::same;
}

// "6.1" is silenced as it was published, and means 6.1.0.
std::string inThreeParts(std::string_view release) { return std::string(release) + ".0.0"; }

}  // namespace

std::string GetLatestVersion(std::string_view webBase, const WebProxy& proxy, std::stop_token stop) {
  CurlRequest request(proxy);
  request.bufferSize = 100;
  const std::string host(webBase.substr(webBase.find("://") + 3));
  request.GetRequest(host + "/quellex/", false, "pdversion.txt", std::move(stop));

  const std::string text = platform::utf8FromWindows1252(request.Response().c_str());
  WriteLog("cRequest.errorCode = " + intToString(request.errorCode()));
  WriteLog("cRequest.Response = " + std::string(trimmed(text)));
  if (text.find("version=") == text.npos) return {};
  const std::string rest = text.substr(text.find('=') + 1);
  return std::string(trimmed(rest.substr(0, rest.find_first_of("\r\n"))));
}

bool IsNewerVersion(std::string_view release, std::string_view than) {
  return compare(release, than) == Order::newer;
}

ReleaseStep stepAfterCheck(const QXProxyConf& conf, std::string_view release, std::string_view own) {
  if (!conf.isOn("enable_upgrade_notification")) return ReleaseStep::nothing;
  if (!IsNewerVersion(release, own)) return ReleaseStep::startUpdater;
  const Order order = compare(inThreeParts(release), inThreeParts(conf.GetValue(kSilenced)));
  return order == Order::newer || order == Order::unknown ? ReleaseStep::showNotice : ReleaseStep::nothing;
}

void silenceRelease(AdminState& state, const std::string& release) try {
  state.ProxyConf.SetValue(kSilenced, release);
  state.ProxyConf.WriteValue(kSilenced, release);
} catch (const RaisedError& error) {
  LogError("CheckForNewRelease", error);
  state.user.tell({.text = error.text(), .kind = Notice::Kind::error});
}

std::string downloadAddress(const AdminState& state) {
  return state.WebBase + std::string(kDownloadPage) + "?versionid=201201010000&product=qxplenwin";
}

}  // namespace Quellex::admin
