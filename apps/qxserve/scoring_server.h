#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>

#include "apps/common/log_file.h"
#include "apps/qxserve/worker_pool.h"
#include "platform/poller.h"
#include "platform/socket.h"

namespace Quellex {

// Takes requests on a port of this machine's loopback address. Each connection carries one request
// and its reply; then the server waits until the client has closed, too.
//
// At any time one of the workers looks after all connections and never waits for a single one. A
// complete request belongs to the worker who answers it, until its reply is on the way.
// When the descriptors run out, the connections that have been silent longest make room.
class ScoringServer {
 public:
  // Gives the reply to a request. Called by several threads at once.
  using Handler = std::function<std::string(std::string_view request, const platform::Socket& client)>;
  // Tells that a request takes less time than waking another thread. The connections can wait for
  // its answer.
  using IsQuick = std::function<bool(std::string_view request)>;

  ScoringServer(Handler handler, IsQuick isQuick, LogFile& log);
  ~ScoringServer();

  // Listens on the first port from this one up that is free. Gives the port, 0 when none is.
  uint16_t listen(uint16_t firstPort);
  void start();

  // Answers the requests that workers have begun, then closes all connections.
  void stop();

 private:
  struct Connection;

  // Does what comes next for the connections. Gives the answering of a request when one is complete.
  WorkerPool::Job serveNext(platform::Timeout patience);
  WorkerPool::Job AcceptConnection();
  bool makeRoom();
  bool closeLongestSilent();
  WorkerPool::Job receiveRequest(Connection& connection);
  void ServeRequest(Connection& connection);
  void sendReply(Connection& connection);
  void ShutdownConnection(Connection& connection);
  // Gives the connection to whoever next finds it ready.
  void watch(Connection& connection, platform::Poller::For what);
  void logSocketError(const char* what);

  const Handler handler_;
  const IsQuick isQuick_;
  LogFile& log_;
  platform::Socket listener_;
  platform::Poller poller_;
  platform::WakeUp wakeUp_;
  int64_t acceptAgainAt_ = 0;          // monotonic microseconds; 0 while new connections are welcome
  size_t mostConnections_ = SIZE_MAX;  // known once the descriptors have run out
  std::shared_mutex
      watching_;  // shared while a connection is given back to the poller; alone to close a silent one
  std::unordered_map<Connection*, std::unique_ptr<Connection>> connections_;
  std::unique_ptr<WorkerPool> workers_;
};

}  // namespace Quellex
