#include "gui/admin/model/daemon_client.h"

#include <ctime>

#include "engine/base/text.h"
#include "gui/admin/model/winsock_api.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/reg_op.h"
#include "platform/code_page.h"

namespace Quellex::admin {

int32_t GetDaemonPort() {
  const std::string port = textOf(RegOp::product().Value("qxserve_port"));
  return port.empty() ? 8888 : wholeNumber(port).value_or(0);
}

void LogWinsockError(int code) { WriteLog("Winsock Error: " + std::string(WinsockErrorText(code))); }

std::string DaemonClient::ask(const EngineRequest& request) const {
  if (stop_.stop_requested()) return {};
  if (deadline_.passed()) {
    LogWinsockError(platform::kSocketTimedOut);
    return {};
  }
  platform::Socket socket = CreateSocket();
  const std::stop_callback cancel(stop_, [&socket] { socket.interrupt(); });
  std::string reply;
  if (ConnectSocket(socket, "localhost", GetDaemonPort(), deadline_.remaining()) < 0 ||
      SendText(socket, request.text()) < 0 ||
      receiveReply(socket, reply, deadline_.remaining()) == ReplyEnd::failed) {
    LogWinsockError(platform::lastSocketError());
  }
  return reply;
}

std::string DaemonClient::GetRuleVersion(int index) const {
  const std::string reply =
      ask(EngineRequest("qx_getruleversion").add("qx_rulefileindex", intToString(index)));
  return platform::utf8FromWindows1252(elementText(reply, "qx_rulefileversion").value_or(kNoAnswer));
}

std::string DaemonClient::GetLastRuleUpdateTime() const {
  constexpr std::pair<std::string_view, int std::tm::*> kElements[] = {
      {"qx_month", &std::tm::tm_mon}, {"qx_day", &std::tm::tm_mday},    {"qx_year", &std::tm::tm_year},
      {"qx_hour", &std::tm::tm_hour}, {"qx_minutes", &std::tm::tm_min}, {"qx_seconds", &std::tm::tm_sec}};
  const std::string reply = ask(EngineRequest("qx_getlastruleupdatetime"));
  std::tm time = {};
  for (const auto& [name, member] : kElements) {
    const auto number = wholeNumber(elementText(reply, name).value_or(""));
    if (!number) return kNoAnswer;
    time.*member = *number;
  }
  // Rolls over what is beyond its range. The time is local already, so no zone may shift it.
  ::timegm(&time);
  if (time.tm_year <= 70) return kNoAnswer;  // the beginning of the clock: there never was an update
  time.tm_zone = "";
  char text[100];
  return std::string(trimmed({text, std::strftime(text, sizeof text, "%x %X", &time)}));
}

}  // namespace Quellex::admin
