/*
 * Serves requests over TCP with one poller that the workers share. serveNext() runs on one worker
 * at a time: it takes one ready socket and accepts, receives, sends or drains. A complete request
 * that isn't quick goes back to the pool as a job, so that another worker can look after the
 * poller meanwhile. Such a job touches its own connection and hands it back through watch(). The
 * map of connections is changed by the looking worker alone, or by stop() once the workers are
 * gone. listen() has to succeed before start().
 */
#include "apps/qxserve/scoring_server.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <thread>
#include <utility>

#include "apps/common/tcp_socket.h"
#include "apps/qxserve/request_reader.h"

namespace Quellex {
namespace {

// Enough for requests that wait for the network; those that compute share the cores anyway.
constexpr size_t kMostWorkers = 64;

constexpr size_t kReceiveSize = 30'000;
constexpr int kLargestBacklog = 1 << 16;  // the system cuts it to what it allows
// Stands in silentSince while a worker has the connection. Being the largest value, it comes out
// as the minimum only when no connection is silent.
constexpr int64_t kInUse = INT64_MAX;
constexpr int64_t kAcceptPause = 100'000;  // microseconds

}  // namespace

// One client, from receiving through sending to closing. The poller and the jobs hold its bare
// address, so it is allocated by itself and stays in place when the map grows.
struct ScoringServer::Connection {
  enum class State { receiving, sending, closing };

  explicit Connection(platform::Socket accepted) : socket(std::move(accepted)) {}

  platform::Socket socket;
  State state = State::receiving;
  bool watched = false;          // known to the poller
  int64_t silentSince = kInUse;  // monotonic microseconds
  RequestReader request;
  std::string reply;
  size_t sent = 0;
};

ScoringServer::ScoringServer(Handler handler, IsQuick isQuick, LogFile& log)
    : handler_(std::move(handler)), isQuick_(std::move(isQuick)), log_(log) {}

ScoringServer::~ScoringServer() { stop(); }

uint16_t ScoringServer::listen(uint16_t firstPort) {
  // An int, since a uint16_t would wrap from 65,535 to 0 and the loop would never end.
  for (int port = firstPort; port <= 65'535; ++port) {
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
  // The addresses of these two members tell serveNext() what is ready; any other pointer is a
  // Connection.
  poller_.watch(wakeUp_.descriptor(), &wakeUp_);
  poller_.watch(listener_.descriptor(), &listener_);
  // One more than there are cores, since one always looks after the connections.
  workers_ = std::make_unique<WorkerPool>([this](platform::Timeout patience) { return serveNext(patience); },
                                          std::thread::hardware_concurrency() + 1, kMostWorkers);
}

void ScoringServer::stop() {
  // The order matters: the wake-up gets the looking worker out of the poller, the reset joins all
  // workers, and only then may the connections go that their jobs refer to.
  wakeUp_.wake();
  workers_.reset();
  connections_.clear();
  listener_ = {};
}

WorkerPool::Job ScoringServer::serveNext(platform::Timeout patience) {
  if (acceptAgainAt_ != 0) {
    // With 40 ms of the pause left the poller waits no longer than that, so that the listener is
    // watched again in time.
    const platform::Timeout pause(acceptAgainAt_ - platform::monotonicMicroseconds());
    if (pause > platform::Timeout::zero()) {
      patience = std::min(patience, pause);
    } else {
      acceptAgainAt_ = 0;
      poller_.watch(listener_.descriptor(), &listener_);
    }
  }

  // Room for one result only: in a batch, an earlier event could close the connection that a later
  // one points to.
  void* ready = nullptr;
  if (poller_.wait({&ready, 1}, patience) == 0 || ready == &wakeUp_) return {};
  if (ready == &listener_) return AcceptConnection();

  Connection& connection = *static_cast<Connection*>(ready);
  connection.silentSince = kInUse;
  switch (connection.state) {
    case Connection::State::receiving:
      return receiveRequest(connection);
    case Connection::State::sending:
      sendReply(connection);
      break;
    case Connection::State::closing:
      ShutdownConnection(connection);
      break;
  }
  return {};
}

WorkerPool::Job ScoringServer::AcceptConnection() {
  platform::Socket accepted = listener_.accept();
  if (!accepted) {
    // The client that woke the poller may be gone by now.
    if (platform::lastSocketError() == platform::kSocketWouldBlock) return {};
    if (platform::lastSocketError() == platform::kSocketTooManyOpen && makeRoom()) return {};
    // Trying again at once would only burn the processor.
    poller_.forget(listener_.descriptor());
    acceptAgainAt_ = platform::monotonicMicroseconds() + kAcceptPause;
    return {};
  }
  // The limit came from a shortage that is over once every connection has closed.
  if (connections_.empty()) mostConnections_ = SIZE_MAX;
  if (connections_.size() >= mostConnections_) closeLongestSilent();
  auto owned = std::make_unique<Connection>(std::move(accepted));
  Connection& connection = *owned;
  connections_.emplace(&connection, std::move(owned));
  return receiveRequest(connection);
}

// Leaves some descriptors to the engine, too: it has to save and to ask the network.
bool ScoringServer::makeRoom() {
  const size_t before = connections_.size();
  // Of 1,000 connections 875 may stay. The limit also holds for later clients, each of which then
  // replaces a silent one if there is any.
  mostConnections_ = before * 7 / 8;
  while (connections_.size() > mostConnections_ && closeLongestSilent()) {
  }
  return connections_.size() < before;
}

bool ScoringServer::closeLongestSilent() {
  // Without the lock a worker in watch() could have set the time but not yet be done with the
  // connection when it is destroyed here.
  const std::lock_guard lock(watching_);
  const auto longest =
      std::ranges::min_element(connections_, {}, [](const auto& entry) { return entry.first->silentSince; });
  if (longest == connections_.end() || longest->first->silentSince == kInUse) return false;
  connections_.erase(longest);
  return true;
}

// One receive at a time: a client that never stops sending must not hold up the others.
WorkerPool::Job ScoringServer::receiveRequest(Connection& connection) {
  std::array<char, kReceiveSize> buffer;
  const ptrdiff_t count = connection.socket.receive(buffer.data(), buffer.size());
  if (count < 0 && platform::lastSocketError() != platform::kSocketWouldBlock) {
    logSocketError("ProcessMessage failed.");
    ShutdownConnection(connection);
    return {};
  }
  // A client may also end its request by finishing; one that sent nothing asked nothing.
  if (count == 0 && connection.request.text().empty()) {
    ShutdownConnection(connection);
    return {};
  }
  // A count of 0 behind some text passes by this branch: the client has finished, and what it sent
  // is answered as it is.
  if (count < 0 || (count > 0 && !connection.request.add({buffer.data(), static_cast<size_t>(count)}))) {
    watch(connection, platform::Poller::For::reading);
    return {};
  }

  // The reference stays valid while the job waits and runs, because silentSince is kInUse and the
  // poller reports a connection once for each watch().
  if (!isQuick_(connection.request.text())) return [this, &connection] { ServeRequest(connection); };
  ServeRequest(connection);
  return {};
}

void ScoringServer::ServeRequest(Connection& connection) {
  connection.reply = handler_(connection.request.text(), connection.socket);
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
      // If 20,000 of 50,000 bytes are taken, the next call goes on with the other 30,000. A send
      // that would block counts as 0.
      connection.sent += static_cast<size_t>(std::max<ptrdiff_t>(count, 0));
      if (connection.sent < connection.reply.size()) {
        watch(connection, platform::Poller::For::writing);
        return;
      }
    }
  }
  // A failed send ends here, too. This may be a job's thread, which must not change the map, so
  // erasing is left to the looking worker.
  connection.state = Connection::State::closing;
  connection.socket.finishSending();
  watch(connection, platform::Poller::For::reading);
}

// Drops what the client still sends and closes the connection once it has finished.
void ScoringServer::ShutdownConnection(Connection& connection) {
  std::array<char, kReceiveSize> unexpected;
  // Reading on until the client finishes matters: closing a TCP socket with unread bytes can reset
  // the connection and cost the client the end of its reply.
  const ptrdiff_t count = connection.socket.receive(unexpected.data(), unexpected.size());
  if (count > 0 || (count < 0 && platform::lastSocketError() == platform::kSocketWouldBlock)) {
    watch(connection, platform::Poller::For::reading);
    return;
  }
  if (count < 0) logSocketError("Connection shutdown failed");
  // The reference is dead from here on, so callers return at once.
  connections_.erase(&connection);
}

void ScoringServer::watch(Connection& connection, platform::Poller::For what) {
  const std::shared_lock lock(watching_);
  connection.silentSince = platform::monotonicMicroseconds();
  const bool again = std::exchange(connection.watched, true);
  // Must be the last use of the connection: as soon as it is watched, another worker may have it
  // or even destroy it.
  poller_.watchOnce(connection.socket.descriptor(), what, &connection, again);
}

void ScoringServer::logSocketError(const char* what) { log_.write("Error: " + winsock_error_string(what)); }

}  // namespace Quellex
