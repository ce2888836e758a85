#include <cstdio>
#include <string>

#include "platform/named_signal.h"
#include "platform/program_messages.h"
#include "platform/service.h"

// Does for scripts and tests what programs of the system do to each other:
//   tell message CLASS NAME   sends a program message and waits for the answer
//   tell signal NAME          sets a named signal
//   tell start|stop NAME      starts or stops a service
int main(int count, char** arguments) {
  using namespace Quellex::platform;
  const std::string kind = count > 1 ? arguments[1] : "";
  if (kind == "message" && count == 4) return sendMessage(arguments[2], {.name = arguments[3]}) ? 0 : 1;
  if (kind == "signal" && count == 3) return NamedSignal::set(arguments[2]) ? 0 : 1;
  if (kind == "start" && count == 3) {
    std::string reason;
    if (startService(arguments[2], std::chrono::seconds(30), &reason)) return 0;
    std::fprintf(stderr, "%s did not start:\n%s\n", arguments[2], reason.c_str());
    return 1;
  }
  if (kind == "stop" && count == 3) {
    if (stopService(arguments[2])) return 0;
    std::fprintf(stderr, "%s does not run.\n", arguments[2]);
    return 1;
  }
  std::fputs("tell message CLASS NAME | tell signal NAME | tell start|stop SERVICE\n", stderr);
  return 2;
}
