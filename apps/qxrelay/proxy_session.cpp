#include "apps/qxrelay/proxy_session.h"

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <utility>

#include "apps/common/installation.h"
#include "apps/qxrelay/downstream.h"
#include "apps/qxrelay/pop3_dialogue.h"
#include "apps/qxrelay/smtp_dialogue.h"
#include "engine/base/text.h"
#include "platform/settings_store.h"

namespace Quellex {

namespace {

constexpr size_t kReadSize = 0x20000;
constexpr uint64_t kLargestWebmailReply = 256 << 20;
constexpr platform::Timeout kConnectPatience = std::chrono::seconds(30);
constexpr platform::Timeout kGoodbyePatience = std::chrono::seconds(5);
constexpr platform::Timeout kGonePatience = std::chrono::seconds(5);

// Seconds from the settings, where 0 is no limit.
platform::Timeout limit(int32_t seconds) {
  return seconds > 0 ? platform::Timeout(std::chrono::seconds(seconds)) : platform::kForever;
}

// A client that speaks TLS, such as a web browser, would wait for an answer in TLS, which never comes.
bool isEnciphered(std::string_view firstBytes) {
  return static_cast<unsigned char>(firstBytes.front()) < ' ' && !isSpace(firstBytes.front());
}

}  // namespace

ProxySession::ProxySession(const RelayContext& relay, TcpSocket client)
    : relay_(relay),
      settings_(relay.settings.current()),
      client_(std::move(client)),
      clientOwner_(platform::peerOwner(client_.socket.socket())),
      server_(TcpSocket(relay.logger)),
      received_(kReadSize) {
  client_.socket.socket().setNonBlocking(true);
}

// ---- The relay loop

void ProxySession::run() {
  bool sound = false;
  try {
    sound = converse();
  } catch (const std::exception& problem) {
    relay_.logger.log(Logger::Level::error, std::string("Session given up: ") + problem.what());
  }
  server_.socket.close();
  if (sound) sayGoodbye();
  if (config().isPop3()) countMessages();
}

bool ProxySession::converse() {
  if (config().isPop3()) {
    Pop3Dialogue dialogue(*this);
    return relayBytes(dialogue);
  }
  const auto connect = [this](const std::string& host, int32_t port) { return connectServer(host, port); };
  if (!connectDownstream(config(), relay_.logger, connect)) return false;
  SmtpDialogue dialogue(*this, config());
  return relayBytes(dialogue);
}

bool ProxySession::relayBytes(Dialogue& dialogue) {
  while (true) {
    flush();
    if (client_.deaf) return false;
    if (ended_) return true;

    platform::Watched watched[] = {
        {.descriptor = clientFinished_ || !dialogue.hearsClient() ? -1 : client_.socket.descriptor()},
        {.descriptor = server_.socket.descriptor()},
        {.descriptor = relay_.stop.descriptor()}};
    platform::Timeout patience = limit(config().idle_timeout);
    if (dialogue.awaitsGreeting()) patience = std::min(patience, greetingDue_.remaining());
    const int ready = wait(watched, patience);
    if (ready < 0) return false;
    if (ready == 0 && dialogue.awaitsGreeting()) {
      dialogue.serverFinished();
      return true;
    }
    if (ready == 0) {
      relay_.logger.log(Logger::Level::error, "idle timeout exceeded. Exiting.");
      return false;
    }
    const auto& [client, server, stop] = watched;
    if (stop.readable) return false;
    if (client.readable) fromClient(dialogue);
    if (server.readable && !ended_) fromServer(dialogue);
  }
}

void ProxySession::fromClient(Dialogue& dialogue) {
  const ptrdiff_t count = client_.socket.recv_bytes(received_.data(), received_.size());
  if (count > 0) {
    const std::string_view bytes(received_.data(), static_cast<size_t>(count));
    const bool first = !std::exchange(clientHasSpoken_, true);
    return first && isEnciphered(bytes) ? hangUp() : dialogue.fromClient(bytes);
  }
  if (count < 0 || !server_.socket.socket()) return end();
  // A client may finish and still wait for answers. The server hears of it and ends the session.
  clientFinished_ = true;
  flush();
  server_.socket.socket().finishSending();
}

void ProxySession::fromServer(Dialogue& dialogue) {
  const ptrdiff_t count = server_.socket.recv_bytes(received_.data(), received_.size());
  if (count > 0) return dialogue.fromServer({received_.data(), static_cast<size_t>(count)});
  dialogue.serverFinished();
  end();
}

void ProxySession::end() {
  flush();
  ended_ = true;
}

void ProxySession::hangUp() { ended_ = client_.deaf = true; }

void ProxySession::send(Peer& peer, std::string_view bytes) {
  if (ended_ || peer.deaf) return;
  peer.gathered += bytes;
  if (peer.gathered.size() >= kReadSize) flush(peer);
}

void ProxySession::flush(Peer& peer) {
  std::string_view rest = peer.gathered;
  while (!rest.empty() && !peer.deaf) {
    const ptrdiff_t count = peer.socket.send_bytes(rest);
    if (count >= 0) {
      rest.remove_prefix(static_cast<size_t>(count));
    } else {
      peer.deaf = platform::lastSocketError() != platform::kSocketWouldBlock || !hasRoom(peer);
    }
  }
  peer.gathered.clear();
}

void ProxySession::flush() {
  flush(client_);
  flush(server_);
}

// Waits until the peer takes more bytes. False when it never will.
bool ProxySession::hasRoom(const Peer& peer) {
  platform::Watched watched[] = {{.descriptor = peer.socket.descriptor(), .read = false, .write = true},
                                 {.descriptor = relay_.stop.descriptor()}};
  return wait(watched, limit(config().idle_timeout)) > 0 && !watched[1].readable;
}

// Waits as platform::waitForAny() does, but also fails, after some silence, when the client is gone. Else
// each client who gave up waiting for a server that hangs would still take a place. The log tells each
// failure.
int ProxySession::wait(std::span<platform::Watched> watched, platform::Timeout patience) {
  const platform::Deadline end(patience);
  while (true) {
    const int ready = platform::waitForAny(watched, std::min(end.remaining(), gonePatience()));
    if (ready < 0) {
      relay_.logger.log(Logger::Level::error, formatString("SELECT Error, errno: %d, status %d",
                                                           platform::lastSocketError(), ready));
    }
    if (ready != 0 || end.passed()) return ready;
    if (!clientIsGone()) continue;
    relay_.logger.log(Logger::Level::information, "The client is gone, and its server says nothing.");
    client_.deaf = true;
    return -1;
  }
}

// Whether no program holds the client's end any more. A closed connection looks like that of a client who has
// only finished and waits for answers, but the kernel can tell. Where it doesn't, a client who has finished
// and waited for a while counts as gone, as most are.
bool ProxySession::clientIsGone() {
  const platform::Socket& client = client_.socket.socket();
  return clientOwner_ ? !platform::peerOwner(client) : client.peerHasFinished();
}

platform::Timeout ProxySession::gonePatience() const {
  return clientOwner_ ? kGonePatience : kConnectPatience;
}

// When a socket is closed with unread bytes in it, the client may lose the last answers. So they are read
// first.
void ProxySession::sayGoodbye() {
  client_.socket.socket().finishSending();
  const platform::Deadline deadline(kGoodbyePatience);
  platform::Watched watched[] = {{.descriptor = client_.socket.descriptor()},
                                 {.descriptor = relay_.stop.descriptor()}};
  while (platform::waitForAny(watched, deadline.remaining()) > 0 && !watched[1].readable) {
    if (client_.socket.recv_bytes(received_.data(), received_.size()) <= 0) return;
  }
}

// ---- What the dialogue asks for

bool ProxySession::connectServer(const std::string& host, int32_t port) {
  flush();
  if (port < 1 || port > 0xffff) return false;
  if (server_.socket.connect(host, static_cast<uint16_t>(port), kConnectPatience) < 0) return false;
  if (server_.socket.socket().peerEndpoint() == client_.socket.socket().localEndpoint()) {
    // The proxy would go on connecting to itself until it has no session left.
    relay_.logger.log(Logger::Level::error, "The server " + host + " is this proxy itself.");
    server_.socket.close();
    return false;
  }
  server_.socket.socket().setNonBlocking(true);
  greetingDue_ = platform::Deadline(kConnectPatience);
  return true;
}

WebmailAccess ProxySession::webmail() {
  const auto newSession = [this] {
    return [this, account = std::make_shared<platform::HttpSession>()](platform::HttpRequest request) {
      return askWebmail(*account, std::move(request));
    };
  };
  return {.site = settings_->webmail, .newSession = newSession, .debugLevel = config().dbg_verbose_level};
}

platform::HttpResponse ProxySession::askWebmail(platform::HttpSession& account,
                                                platform::HttpRequest request) {
  flush();  // earlier replies need not wait for the service
  // A client that is gone gets no more answers: its next commands may delete mail that it never received.
  const std::runtime_error gone("the client of a web-mail account is gone");
  if (client_.deaf) throw gone;
  request.proxy = relay_.settings.current()->httpProxy.choice();
  request.limits = {.connecting = kConnectPatience,
                    .leastSpeed = config().idle_timeout > 0 ? 1u : 0u,
                    .slowFor = std::chrono::seconds(config().idle_timeout),
                    .largestBody = kLargestWebmailReply};
  request.stop = relay_.stopRequests;
  request.progress = [this, gone,
                      patience = platform::Deadline(gonePatience())](const platform::HttpProgress&) {
    if (patience.passed() && clientIsGone()) throw gone;
    return true;
  };
  platform::HttpResponse response = account.perform(request);
  // The account goes on after a redirect and a 401.
  if (response.result != platform::HttpResponse::done || (response.status >= 400 && response.status != 401)) {
    relay_.logger.log(Logger::Level::warning, "Web mail, " + request.method + ": " + response.problem());
  }
  return response;
}

Marks ProxySession::score(const HeaderFields& header, std::string_view scoringText) {
  flush();  // what was said before need not wait for the score
  const ScoreReply verdict = judge(header.extract_senders(), scoringText);
  relay_.logger.report(trimmed(summaryLine(verdict.summary)));

  ++processedCount_;
  const int32_t caughtAt = config().spam_subject > 0 ? config().spam_subject : config().spam_flag;
  if (verdict.score >= caughtAt) ++caughtCount_;
  return makeMarks(verdict, header,
                   {.spam_flag = config().spam_flag,
                    .spam_subject = config().spam_subject,
                    .add_scoring_summary = relay_.settings.current()->config.add_scoring_summary,
                    .clientAddress = clientAddress(),
                    .digestWord = settings_->digestWord});
}

ScoreReply ProxySession::judge(const std::string& sender, std::string_view scoringText) {
  switch (relay_.settings.current()->lists.check({sender})) {
    case SenderLists::Verdict::approved:
      return {.score = 0, .summary = "None", .phish = false};
    case SenderLists::Verdict::blocked:
      return {.score = 100, .summary = "None", .phish = false};
    case SenderLists::Verdict::none:
      break;
  }
  return relay_.scoring.score_message(scoringText, limit(config().scoring_timeout),
                                      config().dbg_verbose_level > 7,
                                      !platform::isOwnUserOrRoot(clientOwner_));
}

// The administration program shows these totals of all POP3 sessions.
void ProxySession::countMessages() {
  platform::SettingsKey key(kProductKey);
  key.addToNumber("ProxyCaught", caughtCount_);
  key.addToNumber("ProxyProcessed", processedCount_);
}

}  // namespace Quellex
