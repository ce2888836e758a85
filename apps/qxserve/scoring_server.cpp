#include "apps/qxserve/scoring_server.h"

#include <algorithm>

#include "apps/common/tcp_socket.h"
#include "apps/qxserve/request_reader.h"

namespace Quellex {
namespace {

// Enough for requests that wait for the network; those that compute share the cores anyway.
constexpr size_t kMostWorkers = 64;

constexpr int kLargestBacklog = 1 << 16;  // the system cuts it to what it allows
constexpr int64_t kAcceptPauseMicroseconds = 100'000;

}  // namespace

struct ScoringServer::Connection {
  enum class State { receiving, sending, closing };

  explicit Connection(platform::Socket accepted) : socket(std::move(accepted)) {}

  platform::Socket socket;
  State state = State::receiving;
  bool watched = false;  // known to the poller
  RequestReader request;
  std::string reply;
  size_t sent = 0;
};

ScoringServer::ScoringServer(Handler handler, LogFile& log) : handler_(std::move(handler)), log_(log) {}

ScoringServer::~ScoringServer() { stop(); }

uint16_t ScoringServer::listen(int32_t firstPort) {
  for (int32_t port = std::max(firstPort, 1); port <= 65'535; ++port) {
    platform::Socket socket = platform::Socket::tcp();
    const auto number = static_cast<uint16_t>(port);
    if (!socket || !socket.bind({.address = platform::kLoopbackAddress, .port = number})) continue;
    if (!socket.listen(kLargestBacklog) || !socket.setNonBlocking(true)) continue;
    listener_ = std::move(socket);
    return number;
  }
  return 0;
}

void ScoringServer::start() {
  const size_t cores = std::max(std::thread::hardware_concurrency(), 1u);
  workers_ = std::make_unique<WorkerPool>(std::min(cores, kMostWorkers), kMostWorkers);
  thread_ = std::thread(&ScoringServer::ListenerThread, this);
}

void ScoringServer::stop() {
  stopped_ = true;
  wakeUp_.wake();
  if (thread_.joinable()) thread_.join();
  workers_.reset();
  connections_.clear();
  listener_ = {};
}

void ScoringServer::ListenerThread() {
  poller_.watch(wakeUp_.descriptor(), &wakeUp_);
  poller_.watch(listener_.descriptor(), &listener_);
  std::array<void*, 64> ready;
  while (!stopped_) {
    platform::Timeout patience = workers_->growWhenStuck();
    if (acceptAgainAt_ != 0) {
      const int64_t pause = acceptAgainAt_ - platform::monotonicMicroseconds();
      if (pause <= 0) {
        acceptAgainAt_ = 0;
        poller_.watch(listener_.descriptor(), &listener_);
      } else {
        patience = std::min(patience, platform::Timeout(pause));
      }
    }

    const size_t count = poller_.wait(ready, patience);
    for (size_t i = 0; i < count && !stopped_; ++i) {
      if (ready[i] == &wakeUp_) continue;
      if (ready[i] == &listener_) {
        AcceptConnections();
        continue;
      }
      Connection& connection = *static_cast<Connection*>(ready[i]);
      switch (connection.state) {
        case Connection::State::receiving:
          receiveRequest(connection);
          break;
        case Connection::State::sending:
          sendReply(connection);
          break;
        case Connection::State::closing:
          ShutdownConnection(connection);
          break;
      }
    }
  }
}

void ScoringServer::AcceptConnections() {
  while (platform::Socket accepted = listener_.accept()) {
    auto connection = std::make_unique<Connection>(std::move(accepted));
    Connection& added = *connection;
    connections_.emplace(&added, std::move(connection));
    receiveRequest(added);
  }
  if (platform::lastSocketError() == platform::kSocketWouldBlock) return;
  // Most likely there are no descriptors left. Trying again at once would only burn the processor.
  poller_.forget(listener_.descriptor());
  acceptAgainAt_ = platform::monotonicMicroseconds() + kAcceptPauseMicroseconds;
}

void ScoringServer::receiveRequest(Connection& connection) {
  while (true) {
    const ptrdiff_t count = connection.socket.receive(buffer_.data(), buffer_.size());
    if (count < 0 && platform::lastSocketError() == platform::kSocketWouldBlock) {
      watch(connection, platform::Poller::For::reading);
      return;
    }
    if (count < 0) logSocketError("ProcessMessage failed.");
    // A client may also end its request by finishing; one that sent nothing asked nothing.
    if (count < 0 || (count == 0 && connection.request.text().empty())) {
      ShutdownConnection(connection);
      return;
    }
    if (count == 0 || connection.request.add({buffer_.data(), static_cast<size_t>(count)})) {
      workers_->submit([this, &connection] { ServeRequest(connection); });
      return;
    }
  }
}

void ScoringServer::ServeRequest(Connection& connection) {
  connection.reply = handler_(connection.request.text());
  connection.state = Connection::State::sending;
  sendReply(connection);
}

void ScoringServer::sendReply(Connection& connection) {
  const std::string_view rest = std::string_view(connection.reply).substr(connection.sent);
  if (!rest.empty()) {
    const ptrdiff_t count = connection.socket.send(rest);
    if (count < 0 && platform::lastSocketError() != platform::kSocketWouldBlock) {
      logSocketError("ProcessMessage failed.");
    } else {
      connection.sent += static_cast<size_t>(std::max<ptrdiff_t>(count, 0));
      if (connection.sent < connection.reply.size()) {
        watch(connection, platform::Poller::For::writing);
        return;
      }
    }
  }
  connection.state = Connection::State::closing;
  connection.socket.finishSending();
  watch(connection, platform::Poller::For::reading);
}

void ScoringServer::ShutdownConnection(Connection& connection) {
  while (true) {
    const ptrdiff_t count = connection.socket.receive(buffer_.data(), buffer_.size());
    if (count > 0) continue;
    if (count < 0 && platform::lastSocketError() == platform::kSocketWouldBlock) {
      watch(connection, platform::Poller::For::reading);
      return;
    }
    if (count < 0) logSocketError("Connection shutdown failed");
    connections_.erase(&connection);
    return;
  }
}

void ScoringServer::watch(Connection& connection, platform::Poller::For what) {
  const bool again = std::exchange(connection.watched, true);
  poller_.watchOnce(connection.socket.descriptor(), what, &connection, again);
}

void ScoringServer::logSocketError(const char* what) { log_.write("Error: " + winsock_error_string(what)); }

}  // namespace Quellex
