#include "engine/dns/resolver/socket_pool.h"

#include <array>
#include <cstdint>

namespace Quellex {
namespace {

constexpr int kPortDraws = 10;
constexpr uint32_t kLowestPort = 1025, kPorts = 64510;

}  // namespace

dns_socket_pool::Slot* dns_socket_pool::open() {
  platform::Socket socket;
  for (int draw = 0; draw <= kPortDraws && !socket; ++draw) {
    socket = platform::Socket::udpAt(draw < kPortDraws ? kLowestPort + random_.next() % kPorts : 0);
  }
  const int descriptor = socket.descriptor();
  if (!socket || !watch(descriptor)) return nullptr;
  return &(slots_[descriptor] = {std::move(socket)});
}

platform::Socket* dns_socket_pool::pick() {
  if (slots_.size() == limit_) close_spares();
  Slot* slot = slots_.size() < limit_ ? open() : nullptr;
  if (!slot && !slots_.empty()) slot = &std::next(slots_.begin(), random_.next() % slots_.size())->second;
  if (!slot || slot->broken) return nullptr;
  if (slot->awaited++ == 0 && callback_) callback_(DNS_SOCKET_USED, slot->socket.descriptor());
  return &slot->socket;
}

void dns_socket_pool::release(int socket) {
  Slot& slot = slots_.at(socket);
  if (--slot.awaited > 0) return;
  if (callback_) callback_(DNS_SOCKET_UNUSED, socket);
  if (limit_ > 1 || slot.broken) spares_.push_back(socket);
}

void dns_socket_pool::close_spares() {
  for (const int socket : spares_) {
    if (!awaits(socket)) slots_.erase(socket);
  }
  spares_.clear();
}

void dns_socket_pool::give_up(int socket) {
  poller_.forget(socket);
  slots_.at(socket).broken = true;
  spares_.push_back(socket);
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
