#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "apps/common/logger.h"
#include "platform/socket.h"

namespace Quellex {

// A connection of the mail proxy, or the socket it listens on. It belongs to one thread. Results
// below 0 are failures; platform::lastSocketError() tells which.
class TcpSocket {
 public:
  explicit TcpSocket(Logger& logger) : logger_(logger) {}

  // Creates the socket and binds it to a dotted address, or to all addresses when the text is
  // none. Reports success and failure. The descriptor, or -1.
  int bind(const std::string& address, uint16_t port);
  int listen();
  // Takes over the next connection that comes in on another socket.
  int accept(TcpSocket& listener);
  // Tries all addresses of the host in turn. Closes the socket again when it can't connect in time.
  int connect(const std::string& host, uint16_t port, platform::Timeout timeout = platform::kForever);
  int connectToAny(const std::vector<uint32_t>& addresses, uint16_t port, platform::Timeout timeout);

  // Sends all bytes; on a socket that doesn't block, as many as there is room for. Returns their number, or
  // -1.
  ptrdiff_t send_bytes(std::string_view bytes);
  // One receive. 0 when the peer has finished.
  ptrdiff_t recv_bytes(char* buffer, size_t size);

  // Always true, also when there is nothing to close.
  bool close();

  int descriptor() const { return socket_.descriptor(); }
  // The dotted address of the other side; empty for a socket that only listens.
  const std::string& peer_address() const { return peerAddress_; }
  // For what this class doesn't offer, such as waiting for several sockets.
  platform::Socket& socket() { return socket_; }

  static std::string error_text(int code);

 private:
  Logger& logger_;
  platform::Socket socket_;
  std::string peerAddress_;
};

// "Shutdown connection: Connection refused (10061)". Code 0 stands for this thread's last error.
std::string winsock_error_string(std::string_view prefix, int code = 0);

// Tells the peer that nothing more comes, drops what it still sends and closes the socket once
// it has finished, too. False after an error or when the time is over; the caller then still owns it.
bool graceful_close(platform::Socket& socket, platform::Timeout patience = platform::kForever);

}  // namespace Quellex
