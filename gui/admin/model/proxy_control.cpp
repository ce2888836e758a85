#include "gui/admin/model/proxy_control.h"

#include <cerrno>
#include <cstring>
#include <thread>

#include "apps/common/installation.h"
#include "apps/common/program_control.h"
#include "engine/base/text.h"
#include "gui/admin/model/texts.h"
#include "gui/common/console_log.h"
#include "gui/common/procedures.h"
#include "platform/service.h"

namespace Quellex::admin {
namespace {

constexpr const char* kProgram = "qxrelay";
constexpr std::string_view kServiceStopping = "Service Stop Pending";

std::string_view stateAs(ProxyControl::PlatformId form) {
  if (form == ProxyControl::asProcess) {
    return IsProxyRunning() || IsProcessRunning(kProgram) ? kServiceRunning : kServiceStopped;
  }
  switch (platform::serviceState(kProxyService)) {
    case platform::ServiceState::running:
      return kServiceRunning;
    case platform::ServiceState::stopping:
      return kServiceStopping;
    case platform::ServiceState::stopped:
      return kServiceStopped;
    case platform::ServiceState::notInstalled:
      break;
  }
  return "Service Not Found";
}

bool isGone(std::string_view state) { return state != kServiceRunning && state != kServiceStopping; }

}  // namespace

std::string_view ProxyControl::ServiceStateText() const { return stateAs(formInUse()); }

ProxyControl::PlatformId ProxyControl::formInUse() const {
  return IsProxyRunning() && isGone(stateAs(asService)) ? asProcess : form_;
}

bool ProxyControl::RestartProxy(const std::stop_token& stop) const {
  const ProxyControl same(user_, formInUse(), patience_);
  return same.StopProxy(stop) && same.StartProxy();
}

bool ProxyControl::StartProxy() const {
  if (form_ == asProcess ? startProcess() : platform::startService(kProxyService, patience_)) return true;
  const int reason = errno;
  if (running()) return true;  // somebody else was quicker
  WriteLog("StartProxy() Error " + intToString(reason) + " " +
           (reason == ECHILD ? "The proxy ended at once; proxyreport.txt tells why" : std::strerror(reason)));
  user_.tell({"Unable to start the Tolvane Anti-Spam Proxy", std::string(kTitle), Notice::Kind::error});
  return false;
}

// A process reports nothing: it has started when it is still there after two seconds.
bool ProxyControl::startProcess() const {
  const std::string folder = program_folder();
  const auto id = platform::startDetached({.words = {folder + kProgram, "-D", folder + "conf"}});
  if (!id) return false;
  if (!WaitForExit(*id, 2000)) return true;
  errno = ECHILD;
  return false;
}

bool ProxyControl::StopProxy(const std::stop_token& stop) const {
  const PlatformId form = formInUse();
  if (form == asService) {
    platform::stopService(kProxyService);
  } else if (int id = 0; FindProcess(kProgram, id)) {
    KillProcess(id);
  }
  const platform::Deadline deadline(patience_);
  while (!isGone(stateAs(form))) {
    if (stop.stop_requested()) return false;
    if (deadline.passed()) {
      user_.tell({.text = "Unable to stop the Tolvane Anti-Spam Proxy", .kind = Notice::Kind::error});
      return false;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

std::string QXTray_Message(std::string_view stateText) {
  const char* state = stateText == kServiceRunning ? " - on" : (stateText == kServiceStopped ? " - off" : "");
  return std::string(kTitle) + state;
}

}  // namespace Quellex::admin
