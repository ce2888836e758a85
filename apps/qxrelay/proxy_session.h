#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "apps/common/logger.h"
#include "apps/common/tcp_socket.h"
#include "apps/qxrelay/dialogue.h"
#include "apps/qxrelay/relay_settings.h"
#include "apps/qxrelay/scoring_client.h"
#include "platform/descriptor.h"
#include "platform/socket_owner.h"

namespace Quellex {

// What all sessions of the process share.
struct RelayContext {
  Logger& logger;
  const RelaySettings& settings;
  ScoringClient& scoring;
  const platform::WakeUp& stop;  // ends every session when woken
  std::stop_token stopRequests;  // the same moment, for those that wait for a web-mail service
};

// Carries one connection from its client to the server: moves the bytes between the sockets and the
// dialogue that understands them. It keeps the settings of the moment when it began; only sender
// lists and the summary switch are always the latest. It belongs to one thread.
class ProxySession : public DialogueHost {
 public:
  ProxySession(const RelayContext& relay, TcpSocket client);

  // Returns when the session has ended. Failures are logged.
  void run();

 private:
  // One side of the conversation.
  struct Peer {
    explicit Peer(TcpSocket connection) : socket(std::move(connection)) {}

    TcpSocket socket;
    std::string gathered;  // to be sent when all received bytes have been handled
    bool deaf = false;     // sending to it has failed; what it sent before can still be read
  };

  void toClient(std::string_view bytes) override { send(client_, bytes); }
  void toServer(std::string_view bytes) override { send(server_, bytes); }
  bool connectServer(const std::string& host, int32_t port) override;
  std::string clientAddress() const override { return client_.socket.peer_address(); }
  WebmailAccess webmail() override;
  Marks score(const HeaderFields& header, std::string_view scoringText) override;
  void info(const std::string& text) override { relay_.logger.log(Logger::Level::information, text); }
  void end() override;
  void hangUp() override;

  platform::HttpResponse askWebmail(platform::HttpSession& account, platform::HttpRequest request);
  ScoreReply judge(const std::string& sender, std::string_view scoringText);
  const ProxyConfig& config() const { return settings_->config; }

  // Both return false when the client is gone or the session failed, and no orderly end is possible.
  bool converse();
  bool relayBytes(Dialogue& dialogue);

  void fromClient(Dialogue& dialogue);
  void fromServer(Dialogue& dialogue);
  void send(Peer& peer, std::string_view bytes);
  void flush(Peer& peer);
  void flush();
  bool hasRoom(const Peer& peer);
  int wait(std::span<platform::Watched> watched, platform::Timeout patience);
  bool clientIsGone();
  platform::Timeout gonePatience() const;
  void sayGoodbye();
  void countMessages();

  const RelayContext& relay_;
  const std::shared_ptr<const RelaySnapshot> settings_;
  Peer client_;
  const std::optional<platform::UserId> clientOwner_;  // nothing where the kernel names none
  Peer server_;
  std::vector<char> received_;
  platform::Deadline greetingDue_{platform::kForever};
  bool clientHasSpoken_ = false;
  bool clientFinished_ = false;
  bool ended_ = false;
  uint32_t processedCount_ = 0;
  uint32_t caughtCount_ = 0;
};

}  // namespace Quellex
