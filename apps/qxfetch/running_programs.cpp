/*
 * Closes the mail program and the product's own programs around an update and starts the latter
 * again. A caller must take proxyForm before closePrograms, which ends the proxy in either form,
 * and hand the result to startPrograms.
 */
#include "apps/qxfetch/running_programs.h"

#include "apps/common/installation.h"
#include "apps/common/program_control.h"

namespace Quellex {
namespace {

// The daemon saves what it has learnt before it ends, and is never killed for that.
constexpr std::chrono::seconds kDaemonPatience(5);

void closeMailProgram() {
  for (const int process : platform::findPrograms("msimn")) {
    // The name alone is not enough: the program's path must also end with "/msimn", or the process
    // is left running.
    if (platform::programOf(process).ends_with("/msimn")) CloseProcess(process);
  }
}

}  // namespace

ProxyForm proxyForm() {
  if (QueryServiceState(kProxyService)) return ProxyForm::service;
  return IsProcessRunning("qxrelay") ? ProxyForm::process : ProxyForm::none;
}

// The proxy isn't looked at, so when it alone runs there is no question, though closePrograms will
// stop it.
std::optional<std::string> closingQuestion() {
  using platform::hasReceiver;
  const bool ours = hasReceiver(kDaemonClass) || hasReceiver(kAdminClass) || hasReceiver(kLauncherClass);
  if (hasReceiver(kMailProgramClass)) {
    return std::string("Please save your work in Outlook Express.  We will need to close ") +
           (ours ? "the Tolvane Anti-Spam applications and " : "") +
           "Outlook Express before continuing with the update.  Would you like us to continue?";
  }
  if (!ours) return std::nullopt;
  return "We will need to close the Tolvane Anti-Spam applications in order to update the software.  Would "
         "you like us to continue?";
}

void closePrograms() {
  closeMailProgram();
  CloseProcesses("admin");
  CloseWindowByClass(kAdminClass);
  CloseProcesses("launcher");
  // Taken before the daemons are told to close, so that the wait below is for exactly these
  // processes.
  const std::vector<int> daemons = FindProcessByName("qxserve");
  CloseWindowByClass(kDaemonClass);
  if (platform::serviceState(kProxyService) == platform::ServiceState::running)
    StopServiceByName(kProxyService);
  CloseProcesses("qxrelay");
  // One deadline for all daemons together: if the first takes four seconds, one is left for the
  // next.
  const platform::Deadline deadline(kDaemonPatience);
  for (const int daemon : daemons) platform::waitForEnd(daemon, deadline.remaining());
}

// With ProxyForm::none only the launcher is started. A proxy process that already runs is not
// started twice.
void startPrograms(const std::string& installFolder, ProxyForm proxy) {
  if (proxy == ProxyForm::service) {
    StartServiceByName(kProxyService);
  } else if (proxy == ProxyForm::process && !IsProcessRunning("qxrelay")) {
    platform::startDetached(
        {.words = {installFolder + "qxrelay", "-D", installFolder + "conf"}, .folder = installFolder});
  }
  platform::startDetached({.words = {installFolder + "launcher"}, .folder = installFolder});
}

}  // namespace Quellex
