#include "apps/common/installation.h"
#include "apps/common/program_control.h"
#include "gui/common/procedures.h"
#include "platform/named_signal.h"

// "setupact -uninstall" stops the launcher, the proxy and the daemon, so that their files can be replaced
// or removed. With any other argument it does nothing.
namespace Quellex {
namespace {

using namespace std::chrono_literals;

void SignalDaemonStop() { platform::NamedSignal::set(kDaemonStopEvent); }

// The daemon is asked and never killed: it has what it learnt to save. One that is just starting can't
// hear yet, so it is asked again.
void stopDaemon() {
  const platform::Deadline deadline(7s);
  for (int daemon = 0; !deadline.passed() && FindProcess("qxserve", daemon);) {
    SignalDaemonStop();
    platform::resumeProgram(daemon);
    WaitForExit(daemon, 100);
  }
}

void stopPrograms() {
  CloseProcesses("launcher");
  // A second round, for what was being started during the first.
  for (int round = 0; round < 2; ++round) {
    CloseProcesses("qxrelay");
    stopDaemon();
  }
}

}  // namespace
}  // namespace Quellex

int main(int count, char** arguments) {
  if (Quellex::CommandLine(count, arguments).GetArg(1) == "-uninstall") Quellex::stopPrograms();
  return 0;
}
