#pragma once

#include <cstddef>
#include <functional>
#include <unordered_map>
#include <vector>

#include "platform/poller.h"
#include "platform/random.h"
#include "platform/socket.h"

namespace Quellex {

enum dns_socket_event : int { DNS_POOL_OPENED, DNS_POOL_CLOSED, DNS_SOCKET_USED, DNS_SOCKET_UNUSED };
using dns_socket_callback = std::function<void(dns_socket_event, int socket)>;

// The sockets that queries leave on. A forger must guess the port, so each datagram gets a new socket
// on a random one while the limit allows, else one of the open ones by lot. A pool of one keeps its
// socket. Sockets are named by their descriptors.
class dns_socket_pool {
 public:
  dns_socket_pool(size_t limit, const dns_socket_callback& callback) : limit_(limit), callback_(callback) {}

  // A socket on which one more reply is awaited; null when there is none to be had.
  platform::Socket* pick();
  void release(int socket);
  // Closes those on which nothing is awaited any more.
  void close_spares();
  // One that keeps failing is no longer waited for.
  void give_up(int socket);

  platform::Socket* find(int socket);
  bool awaits(int socket) const;
  std::vector<int> in_use() const;

  // Makes wait() report a descriptor of the caller's, too.
  bool watch(int descriptor);
  // The descriptors that have something to read. Spares are closed only when there are none: replies go
  // first.
  std::vector<int> wait(platform::Timeout timeout);

 private:
  struct Slot {
    platform::Socket socket;
    int awaited = 0;
    bool broken = false;
  };

  Slot* open();

  const size_t limit_;
  const dns_socket_callback& callback_;
  platform::RandomNumbers random_;
  platform::Poller poller_;
  std::unordered_map<int, Slot> slots_;
  std::vector<int> spares_;
};

}  // namespace Quellex
