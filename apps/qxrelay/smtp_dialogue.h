#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "apps/qxrelay/dialogue.h"
#include "apps/qxrelay/line_splitter.h"
#include "apps/qxrelay/message_marker.h"
#include "apps/qxrelay/proxy_config.h"
#include "engine/base/limit.h"

namespace Quellex {

// SMTP between a sending mail server, the client here, and the real mail server. Every message is
// scored and marked on its way, or refused when its score reaches `spam_reject`.
class SmtpDialogue : public Dialogue {
 public:
  SmtpDialogue(DialogueHost& host, const ProxyConfig& config) : host_(host), config_(config) {}

  void fromClient(std::string_view bytes) override;
  void fromServer(std::string_view bytes) override;
  void serverFinished() override { host_.toClient(serverLines_.rest()); }
  bool hearsClient() const override { return !awaitsData_ && due_.size() < kMostDue; }

 private:
  // A client that sends commands without end has to wait for the server, so that we needn't keep them.
  static constexpr size_t kMostDue = usualOrSmall(1000, 5);

  // A reply that the client still has to get, in the order of its commands.
  struct Due {
    enum class To { other, helo, ehlo, mail, recipient, data, message, ourselves };

    To to = To::other;
    std::string text = {};  // the command's argument, or what we answer ourselves
  };

  void handleCommand(const LinePiece& line);
  void answer(std::string_view reply);
  void sendOwnAnswers();
  void finishMessage();

  void handleReply(const LinePiece& line);
  void passExtension(const LinePiece& line, bool last);
  void handleResult(std::string_view code);
  void startMessage();
  std::string traceFields() const;
  void goOn();

  DialogueHost& host_;
  const ProxyConfig& config_;

  LineSplitter clientLines_;
  LineSplitter serverLines_;
  std::deque<Due> due_ = {{}};  // begins with the server's greeting

  bool isFirstLine_ = true;
  bool awaitsData_ = false;  // the client has sent DATA, the server's answer is due
  bool dataEndedInCrLf_ = true;
  std::string early_;  // what the client sent behind DATA without waiting for the answer

  std::optional<MessageMarker> message_;  // the message that is passing
  uint64_t messageSize_ = 0;              // of what the server got of it

  // Who sends to whom, as far as the server has accepted it.
  std::string helo_ = "unknown";
  std::string sender_;
  std::vector<std::string> recipients_;

  std::string extension_;  // the last line of the server's extension list that may pass
};

// Takes ".`strip`" off the end of the recipient's domain in a RCPT line, then adds ".`add`" to a
// domain without a dot. The line stays as it is when the domain doesn't end so.
std::string rewriteRecipient(std::string_view line, std::string_view strip, std::string_view add);

}  // namespace Quellex
