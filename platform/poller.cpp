/*
 * Wraps an epoll instance: each descriptor is registered with an owner pointer, and wait() hands
 * back the owners of those that are ready.
 */
#include "platform/poller.h"

#include <sys/epoll.h>

#include <algorithm>
#include <array>

namespace Quellex::platform {

Poller::Poller() : poll_(::epoll_create1(EPOLL_CLOEXEC)) {}

bool Poller::watch(int descriptor, void* owner) {
  epoll_event event{.events = EPOLLIN, .data = {.ptr = owner}};
  return ::epoll_ctl(poll_.get(), EPOLL_CTL_ADD, descriptor, &event) == 0;
}

bool Poller::watchOnce(int descriptor, For what, void* owner, bool again) {
  const uint32_t events = what == For::reading ? EPOLLIN : EPOLLOUT;
  // Reports once and then stays silent, so that one thread at a time deals with the owner, until a
  // call with `again` arms it anew.
  epoll_event event{.events = events | EPOLLONESHOT, .data = {.ptr = owner}};
  handedOver_.fetch_add(1, std::memory_order_release);
  return ::epoll_ctl(poll_.get(), again ? EPOLL_CTL_MOD : EPOLL_CTL_ADD, descriptor, &event) == 0;
}

void Poller::forget(int descriptor) { ::epoll_ctl(poll_.get(), EPOLL_CTL_DEL, descriptor, nullptr); }

size_t Poller::wait(std::span<void*> owners, Timeout timeout) {
  std::array<epoll_event, 64> events;
  const int room = static_cast<int>(std::min(owners.size(), events.size()));
  const int found = ::epoll_wait(poll_.get(), events.data(), room, Deadline(timeout).pollMilliseconds());
  // Pairs with the release in watchOnce(), so that what a thread wrote to the owner before arming
  // is seen by the one that gets it.
  handedOver_.load(std::memory_order_acquire);
  for (int i = 0; i < found; ++i) owners[static_cast<size_t>(i)] = events[static_cast<size_t>(i)].data.ptr;
  // An error, such as an interrupting signal, counts as nothing found.
  return static_cast<size_t>(std::max(found, 0));
}

}  // namespace Quellex::platform
