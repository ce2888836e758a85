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

// The sockets that queries leave on, each on a random port that a forger must guess. Half of the limit are
// places, of which each datagram draws one; an empty place gets a new socket. While the other half lasts,
// the socket then retires: it takes no more datagrams, and is closed behind its replies. So only in a
// burst do datagrams share sockets. Sockets are named by their descriptors.
class dns_socket_pool {
 public:
  // Told of each socket that was opened, and of each spare that is about to be closed.
  using Trace = std::function<void(bool opened, int socket)>;

  dns_socket_pool(size_t limit, const dns_socket_callback& callback, Trace trace);

  // A socket on which one more reply is awaited; null when there is none to be had.
  platform::Socket* pick();
  void release(int socket);
  // Closes the retired ones on which nothing is awaited any more.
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
    bool retired = false;
  };

  int open();
  void retire(int& place);

  const dns_socket_callback& callback_;
  const Trace trace_;
  std::vector<int> places_;
  const size_t reserve_;  // so many may be retired at a time
  size_t retired_ = 0;
  platform::RandomNumbers random_;
  platform::Poller poller_;
  std::unordered_map<int, Slot> slots_;
  std::vector<int> spares_;
};

}  // namespace Quellex
