#pragma once

#include <atomic>
#include <deque>
#include <thread>

#include "apps/common/tcp_socket.h"
#include "apps/qxrelay/proxy_session.h"
#include "apps/qxrelay/relay_settings.h"
#include "platform/clock.h"
#include "platform/sync.h"

namespace Quellex {

// Accepts connections and serves each on a thread of its own. Clients beyond the limit wait until a
// session ends. Programs of other users may send mail, but fetch it only through a proxy of root's.
class Dispatcher {
 public:
  Dispatcher(const RelayContext& relay, RelaySettings& settings, TcpSocket& listener, int32_t limit);
  // Waits for the sessions.
  ~Dispatcher();

  // Returns once `relay.stop` was woken; that ends the sessions, too.
  void run();

  // True when all sessions have ended in time. One may still wait for the scoring daemon or for a
  // name server, which nothing can hurry.
  bool waitForSessions(platform::Timeout patience);

 private:
  struct Slot {
    std::thread worker;
    std::atomic<bool> free = true;
  };

  bool waitForClient();
  bool isWelcome(TcpSocket& client) const;
  void serve(TcpSocket client);

  const RelayContext& relay_;
  RelaySettings& settings_;
  TcpSocket& listener_;
  const bool ownersAreKnown_;  // false where the kernel names none
  std::deque<Slot> slots_;
  platform::Semaphore freeSlots_;
};

}  // namespace Quellex
