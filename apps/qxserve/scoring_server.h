#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>

#include "apps/common/log_file.h"
#include "apps/qxserve/worker_pool.h"
#include "platform/poller.h"
#include "platform/socket.h"

namespace Quellex {

// Takes requests on a port of this machine's loopback address. Each connection carries one request
// and its reply; then the server waits until the client has closed, too.
//
// One thread accepts and reads all connections and never blocks. Complete requests go to the
// workers, who answer them: a connection belongs to one thread at any time.
class ScoringServer {
 public:
  // Gives the reply to a request. Called by several threads at once.
  using Handler = std::function<std::string(std::string_view request)>;

  ScoringServer(Handler handler, LogFile& log);
  ~ScoringServer();

  // Listens on the first port from this one up that is free. Gives the port, 0 when none is.
  uint16_t listen(int32_t firstPort);
  void start();

  // Answers the requests that workers have begun, then closes all connections.
  void stop();

 private:
  struct Connection;

  void ListenerThread();
  void AcceptConnections();
  void receiveRequest(Connection& connection);
  void ServeRequest(Connection& connection);
  void sendReply(Connection& connection);
  void ShutdownConnection(Connection& connection);
  // Gives the connection to whoever next finds it ready.
  void watch(Connection& connection, platform::Poller::For what);
  void logSocketError(const char* what);

  const Handler handler_;
  LogFile& log_;
  platform::Socket listener_;
  platform::Poller poller_;
  platform::WakeUp wakeUp_;
  std::atomic<bool> stopped_ = false;
  int64_t acceptAgainAt_ = 0;  // monotonic microseconds; 0 while new connections are welcome
  std::array<char, 65'536> buffer_;
  std::unordered_map<Connection*, std::unique_ptr<Connection>> connections_;
  std::unique_ptr<WorkerPool> workers_;
  std::thread thread_;
};

}  // namespace Quellex
