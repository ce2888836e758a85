#include "gui/qxfetch/running_programs.h"

#include "apps/common/installation.h"
#include "apps/common/program_control.h"
#include "platform/settings_store.h"

namespace Quellex {
namespace {

// The daemon saves what it has learnt before it ends, and is never killed for that.
constexpr std::chrono::seconds kDaemonPatience(5);
constexpr std::chrono::seconds kStartPatience(30);

// Has "service", and for each plain process a value with its folder and its arguments.
platform::SettingsKey closedKey() {
  return platform::SettingsKey(std::string(kProductKey) + "\\UpdateClosedPrograms");
}

// Returns when a proxy listens or this one has ended.
void startProcess(const std::string& installFolder, const Proxies::Process& proxy) {
  platform::Command command{.words = proxy.arguments,
                            .folder = platform::fileStatus(proxy.folder) ? proxy.folder : installFolder};
  if (command.words.empty()) command.words = {"-D", installFolder + "conf"};
  command.words.insert(command.words.begin(), installFolder + "qxrelay");
  const auto process = platform::startDetached(command);
  const platform::Deadline deadline(kStartPatience);
  while (process && !IsProxyRunning() && !deadline.passed()) {
    if (platform::waitForEnd(*process, std::chrono::milliseconds(10))) break;
  }
}

void closeMailProgram() {
  for (const int process : platform::findPrograms("msimn")) {
    if (platform::programOf(process).ends_with("/msimn")) CloseProcess(process);
  }
}

}  // namespace

Proxies runningProxies() {
  Proxies proxies{.service = QueryServiceState(kProxyService)};
  const bool serviceLives =
      proxies.service || platform::serviceState(kProxyService) == platform::ServiceState::stopping;
  for (const int process : FindProcessByName("qxrelay")) {
    const platform::Command command = platform::commandOf(process);
    // The service has no arguments, and a second proxy without any would find its port taken.
    if (command.words.empty() || (serviceLives && command.words.size() == 1)) continue;
    proxies.processes.push_back({command.folder, {command.words.begin() + 1, command.words.end()}});
  }
  return proxies;
}

void rememberClosed(const Proxies& proxies) {
  platform::SettingsKey key = closedKey();
  key.writeNumber("service", proxies.service);
  int count = 0;
  for (const Proxies::Process& process : proxies.processes) {
    platform::SettingTexts texts = process.arguments;
    texts.insert(texts.begin(), process.folder);
    key.writeTexts(std::to_string(++count), texts);
  }
}

std::optional<Proxies> rememberedClosed() {
  const platform::SettingsKey key = closedKey();
  if (!key.exists()) return std::nullopt;
  Proxies proxies{.service = key.readNumber("service") == 1u};
  for (const std::string& name : key.names()) {
    const auto value = key.read(name);
    const auto* texts = value ? std::get_if<platform::SettingTexts>(&*value) : nullptr;
    if (texts == nullptr || texts->empty()) continue;
    proxies.processes.push_back({texts->front(), {texts->begin() + 1, texts->end()}});
  }
  return proxies;
}

void forgetClosed() { closedKey().removeKey(); }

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
  const std::vector<int> daemons = FindProcessByName("qxserve");
  CloseWindowByClass(kDaemonClass);
  if (platform::serviceState(kProxyService) == platform::ServiceState::running)
    StopServiceByName(kProxyService);
  CloseProcesses("qxrelay");
  const platform::Deadline deadline(kDaemonPatience);
  for (const int daemon : daemons) platform::waitForEnd(daemon, deadline.remaining());
}

bool startPrograms(const std::string& installFolder, const Proxies& proxies) {
  if (proxies.service) StartServiceByName(kProxyService);
  for (const Proxies::Process& process : proxies.processes) startProcess(installFolder, process);
  platform::startDetached({.words = {installFolder + "launcher"}, .folder = installFolder});
  return (!proxies.service && proxies.processes.empty()) || IsProxyRunning();
}

}  // namespace Quellex
