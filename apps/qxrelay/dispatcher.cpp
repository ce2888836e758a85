#include "apps/qxrelay/dispatcher.h"

#include <algorithm>
#include <chrono>
#include <system_error>

#include "platform/socket_owner.h"

namespace Quellex {

namespace {

// Never waits for the client. What it has sent already is read first: unread bytes could cost it the answer.
void refuse(TcpSocket& client) {
  char early[4096];
  client.send_bytes("-ERR This proxy serves only its own user\r\n");
  client.socket().finishSending();
  client.socket().setNonBlocking(true);
  client.socket().receive(early, sizeof early);
}

}  // namespace

Dispatcher::Dispatcher(const RelayContext& relay, RelaySettings& settings, TcpSocket& listener, int32_t limit)
    : relay_(relay),
      settings_(settings),
      listener_(listener),
      ownersAreKnown_(platform::listenerOwner(listener.socket().localEndpoint()).has_value()),
      slots_(limit),
      freeSlots_(limit) {}

Dispatcher::~Dispatcher() {
  for (Slot& slot : slots_) {
    if (slot.worker.joinable()) slot.worker.join();
  }
}

void Dispatcher::run() {
  while (freeSlots_.acquire()) {
    TcpSocket client(relay_.logger);
    const bool wanted = waitForClient();
    if (!wanted || client.accept(listener_) < 0) {
      freeSlots_.release();
      if (!wanted) return;
      // Too many open files, for instance: give the sessions time to end.
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      continue;
    }
    // Looked at only now, so that a change counts from the next connection on.
    settings_.refresh();
    if (isWelcome(client)) {
      serve(std::move(client));
    } else {
      refuse(client);
      freeSlots_.release();
    }
  }
}

// The daemon learns from all mail that is fetched here, so nobody but its user may fetch any.
bool Dispatcher::isWelcome(TcpSocket& client) const {
  if (!settings_.current()->config.isPop3() || !ownersAreKnown_) return true;
  const auto owner = platform::peerOwner(client.socket());
  return platform::runsAsRoot() ? !platform::isOutsider(owner) : platform::isOwnUserOrRoot(owner);
}

bool Dispatcher::waitForClient() {
  platform::Watched watched[] = {{.descriptor = listener_.descriptor()},
                                 {.descriptor = relay_.stop.descriptor()}};
  platform::waitForAny(watched);
  return !watched[1].readable;
}

void Dispatcher::serve(TcpSocket client) {
  Slot& slot = *std::find_if(slots_.begin(), slots_.end(), [](const Slot& s) { return s.free.load(); });
  if (slot.worker.joinable()) slot.worker.join();
  slot.free = false;
  try {
    slot.worker = std::thread([this, &slot, client = std::move(client)]() mutable {
      ProxySession(relay_, std::move(client)).run();
      slot.free = true;
      freeSlots_.release();
    });
  } catch (const std::system_error& problem) {
    relay_.logger.log(Logger::Level::error, std::string("Connection refused: ") + problem.what());
    slot.free = true;
    freeSlots_.release();
  }
}

bool Dispatcher::waitForSessions(platform::Timeout patience) {
  const platform::Deadline deadline(patience);
  size_t ended = 0;
  while (ended < slots_.size() && freeSlots_.acquire(deadline.remaining())) ++ended;
  freeSlots_.release(static_cast<int32_t>(ended));
  return ended == slots_.size();
}

}  // namespace Quellex
