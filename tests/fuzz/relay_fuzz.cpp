// Two peers that say anything to the mail proxy. What the proxy makes of it must not depend on the pieces in
// which their bytes arrive. The first byte chooses the protocol; 0xff hands over to the other peer.

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string_view>

#include "apps/qxrelay/dialogue_test_host.h"
#include "apps/qxrelay/pop3_dialogue.h"
#include "apps/qxrelay/smtp_dialogue.h"

namespace Quellex {
namespace {

TestHost play(std::string_view script, size_t pieceSize) {
  TestHost host;
  host.pieceSize = pieceSize;
  ProxyConfig config;
  config.esmtp_mode = script.front() & 2;
  config.spam_reject = script.front() & 4 ? 1 : 0;
  std::unique_ptr<Dialogue> dialogue;
  if (script.front() & 1) {
    dialogue = std::make_unique<Pop3Dialogue>(host);
  } else {
    dialogue = std::make_unique<SmtpDialogue>(host, config);
  }
  script.remove_prefix(1);
  for (bool client = true; !script.empty() && !host.ended; client = !client) {
    const std::string_view text = script.substr(0, script.find('\xff'));
    client ? host.clientSays(*dialogue, text) : host.serverSays(*dialogue, text);
    script.remove_prefix(std::min(text.size() + 1, script.size()));
  }
  dialogue->serverFinished();
  return host;
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const std::string_view script(reinterpret_cast<const char*>(data), size);
  const Quellex::TestHost whole = Quellex::play(script, std::string_view::npos);
  for (const size_t pieceSize : {1, 3}) {
    const Quellex::TestHost pieces = Quellex::play(script, pieceSize);
    if (pieces.client != whole.client || pieces.server != whole.server || pieces.scored != whole.scored)
      std::abort();
  }
  return 0;
}
