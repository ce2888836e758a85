/*
 * Hands out UDP sockets for datagrams and closes them once no reply is awaited on them. pick()
 * counts one awaited reply, and the caller must match it with one release(). A socket leaves its
 * place through retire(), becomes a spare when its count is 0, and is closed by close_spares(),
 * which pick() calls when the reserve is full and wait() when nothing is ready to read.
 */
#include "engine/dns/resolver/socket_pool.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

namespace Quellex {
namespace {

constexpr int kNone = -1;
constexpr int kPortDraws = 10;
// Random ports run from 1025 to 65534.
constexpr uint32_t kLowestPort = 1025, kPorts = 64510;

}  // namespace

// A limit of 10 gives 5 places and a reserve of 5; a limit of 1 gives one place and no reserve, so
// that socket is shared. The callback is held by reference and must outlive the pool.
dns_socket_pool::dns_socket_pool(size_t limit, const dns_socket_callback& callback, Trace trace)
    : callback_(callback),
      trace_(std::move(trace)),
      places_(std::max<size_t>(limit / 2, 1), kNone),
      reserve_(limit - places_.size()) {}

int dns_socket_pool::open() {
  platform::Socket socket;
  // After ten random ports that could not be had, the last try passes port 0, which lets the
  // system choose.
  for (int draw = 0; draw <= kPortDraws && !socket; ++draw) {
    socket = platform::Socket::udpAt(draw < kPortDraws ? kLowestPort + random_.next() % kPorts : 0);
  }
  const int descriptor = socket.descriptor();
  if (!socket || !watch(descriptor)) return kNone;
  slots_[descriptor] = {std::move(socket)};
  trace_(true, descriptor);
  return descriptor;
}

platform::Socket* dns_socket_pool::pick() {
  // give_up() retires regardless of the reserve, so the number can exceed it.
  if (retired_ >= reserve_) close_spares();
  int& place = places_[random_.next() % places_.size()];
  if (place == kNone) place = open();
  if (place == kNone) return nullptr;
  Slot& slot = slots_.at(place);
  // Counted before retire(), which would otherwise list the socket as a spare while its reply is
  // still to come.
  if (slot.awaited++ == 0 && callback_) callback_(DNS_SOCKET_USED, place);
  if (retired_ < reserve_) retire(place);
  return &slot.socket;
}

void dns_socket_pool::retire(int& place) {
  const int socket = std::exchange(place, kNone);
  slots_.at(socket).retired = true;
  ++retired_;
  if (!awaits(socket)) spares_.push_back(socket);
}

void dns_socket_pool::release(int socket) {
  Slot& slot = slots_.at(socket);
  if (--slot.awaited > 0) return;
  if (callback_) callback_(DNS_SOCKET_UNUSED, socket);
  if (slot.retired) spares_.push_back(socket);
}

void dns_socket_pool::close_spares() {
  for (const int socket : spares_) {
    trace_(false, socket);
    slots_.erase(socket);
  }
  retired_ -= spares_.size();
  spares_.clear();
}

void dns_socket_pool::give_up(int socket) {
  poller_.forget(socket);
  // Its place is now free, and the next draw of it opens a new socket. One that had already
  // retired has no place.
  if (const auto place = std::ranges::find(places_, socket); place != places_.end()) retire(*place);
}

platform::Socket* dns_socket_pool::find(int socket) {
  const auto slot = slots_.find(socket);
  return slot == slots_.end() ? nullptr : &slot->second.socket;
}

bool dns_socket_pool::awaits(int socket) const {
  const auto slot = slots_.find(socket);
  return slot != slots_.end() && slot->second.awaited > 0;
}

std::vector<int> dns_socket_pool::in_use() const {
  std::vector<int> sockets;
  for (const auto& [socket, slot] : slots_) {
    if (slot.awaited > 0) sockets.push_back(socket);
  }
  return sockets;
}

bool dns_socket_pool::watch(int descriptor) {
  // The descriptor itself travels in the pointer and is never dereferenced; wait() turns it back
  // into a number.
  return poller_.watch(descriptor, reinterpret_cast<void*>(intptr_t{descriptor}));
}

std::vector<int> dns_socket_pool::wait(platform::Timeout timeout) {
  std::array<void*, 64> owners;
  size_t count = spares_.empty() ? 0 : poller_.wait(owners, {});
  if (count == 0) {
    close_spares();
    count = poller_.wait(owners, timeout);
  }
  std::vector<int> ready(count);
  for (size_t i = 0; i < ready.size(); ++i)
    ready[i] = static_cast<int>(reinterpret_cast<intptr_t>(owners[i]));
  return ready;
}

}  // namespace Quellex
