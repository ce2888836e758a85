// A web-mail service that answers anything. The client must still get one well-formed reply for each
// command. The input holds the challenge and the five replies of a session, with 0xff between them;
// an empty one stays the good one.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "apps/qxrelay/dialogue_test_host.h"
#include "apps/qxrelay/pop3_dialogue.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

void check(bool holds) {
  if (!holds) std::abort();
}

void play(std::vector<std::string_view> pieces) {
  pieces.resize(6);
  HttpClient({}).authorize("WWW-Authenticate: Digest " + std::string(pieces[0]), pieces[1], "GET");

  TestHost host;
  size_t next = 1;
  for (const char* request : {TestService::kLogin, TestService::kFolders, TestService::kInbox,
                              TestService::kFirstMessage, TestService::kMove}) {
    if (const std::string_view body = pieces[next++]; !body.empty())
      host.service.replies[request].body = body;
  }
  Pop3Dialogue dialogue(host);
  const std::pair<const char*, bool> commandsAndLists[] = {{"USER a#first.test", false},
                                                           {"PASS x", false},
                                                           {"STAT", false},
                                                           {"UIDL 1", false},
                                                           {"UIDL", true},
                                                           {"LIST", true},
                                                           {"TOP 1 1", true},
                                                           {"RETR 1", true},
                                                           {"DELE 1", false},
                                                           {"QUIT", false}};
  for (const auto& [command, isList] : commandsAndLists) {
    host.client.clear();
    host.clientSays(dialogue, command + std::string("\r\n"));
    const bool good = host.client.starts_with("+OK");
    check(good || host.client.starts_with("-ERR"));
    const std::string_view end = good && isList ? "\n.\r\n" : "\r\n";
    check(host.client.ends_with(end) && host.client.find(end) == host.client.size() - end.size());
  }
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Quellex::play(Quellex::splitViews({reinterpret_cast<const char*>(data), size}, "\xff"));
  return 0;
}
