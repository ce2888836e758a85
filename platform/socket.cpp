#include "platform/socket.h"

#include <arpa/nameser.h>
#include <errno.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <resolv.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <algorithm>
#include <map>
#include <memory>

#include "platform/host_name.h"

namespace Quellex::platform {

namespace {

struct ErrorNumber {
  int systemError;
  int number;
};

constexpr ErrorNumber kErrorNumbers[] = {
    {EINTR, 10004},           {EBADF, 10038},           {EACCES, 10013},        {EPERM, 10013},
    {EFAULT, 10014},          {EINVAL, 10022},          {EMFILE, 10024},        {ENFILE, 10024},
    {EAGAIN, 10035},          {EINPROGRESS, 10036},     {EALREADY, 10037},      {ENOTSOCK, 10038},
    {EDESTADDRREQ, 10039},    {EMSGSIZE, 10040},        {EPROTOTYPE, 10041},    {ENOPROTOOPT, 10042},
    {EPROTONOSUPPORT, 10043}, {ESOCKTNOSUPPORT, 10044}, {EOPNOTSUPP, 10045},    {EPFNOSUPPORT, 10046},
    {EAFNOSUPPORT, 10047},    {EADDRINUSE, 10048},      {EADDRNOTAVAIL, 10049}, {ENETDOWN, 10050},
    {ENETUNREACH, 10051},     {ENETRESET, 10052},       {ECONNABORTED, 10053},  {ECONNRESET, 10054},
    {EPIPE, 10054},           {ENOBUFS, 10055},         {ENOMEM, 10055},        {EISCONN, 10056},
    {ENOTCONN, 10057},        {ESHUTDOWN, 10058},       {ETOOMANYREFS, 10059},  {ETIMEDOUT, 10060},
    {ECONNREFUSED, 10061},    {ELOOP, 10062},           {ENAMETOOLONG, 10063},  {EHOSTDOWN, 10064},
    {EHOSTUNREACH, 10065},
};

thread_local int lastError = 0;

bool failWith(int errnoValue) {
  lastError = socketErrorFromErrno(errnoValue);
  return false;
}

// Keeps the reason of a system call that failed.
bool check(int systemResult) { return systemResult == 0 || failWith(errno); }

sockaddr_in systemAddress(Endpoint endpoint) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(endpoint.address);
  address.sin_port = htons(endpoint.port);
  return address;
}

Endpoint endpointOf(const sockaddr_in& address) {
  if (address.sin_family != AF_INET) return {};
  return {.address = ntohl(address.sin_addr.s_addr), .port = ntohs(address.sin_port)};
}

sockaddr* asSystem(sockaddr_in& address) { return reinterpret_cast<sockaddr*>(&address); }
const sockaddr* asSystem(const sockaddr_in& address) { return reinterpret_cast<const sockaddr*>(&address); }

Descriptor newSocket(int type) {
  Descriptor socket(::socket(AF_INET, type | SOCK_CLOEXEC, 0));
  if (!socket) failWith(errno);
  return socket;
}

void sendAtOnce(int socket) {
  const int on = 1;
  ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

bool setBlocking(int socket, bool blocking) {
  const int flags = ::fcntl(socket, F_GETFL);
  if (flags < 0) return failWith(errno);
  return check(::fcntl(socket, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK));
}

timeval systemTimeout(Timeout timeout) {
  if (timeout == kForever) return {};
  // The system takes zero for no limit.
  const int64_t microseconds = std::max<int64_t>(timeout.count(), 1);
  return {.tv_sec = microseconds / 1'000'000, .tv_usec = microseconds % 1'000'000};
}

// Calls again when a signal came in between.
template <typename Call>
ptrdiff_t uninterrupted(Call call) {
  while (true) {
    const ptrdiff_t result = call();
    if (result >= 0 || errno != EINTR) return result;
  }
}

}  // namespace

int lastSocketError() { return lastError; }

int socketErrorFromErrno(int errnoValue) {
  for (const ErrorNumber& entry : kErrorNumbers) {
    if (entry.systemError == errnoValue) return entry.number;
  }
  return 10022;
}

Socket Socket::tcp() {
  Descriptor socket = newSocket(SOCK_STREAM);
  sendAtOnce(socket.get());
  return Socket(std::move(socket));
}

Socket Socket::udp() { return Socket(newSocket(SOCK_DGRAM)); }

Socket Socket::udpAt(uint16_t port) {
  Socket socket(newSocket(SOCK_DGRAM | SOCK_NONBLOCK));
  socket.nonBlocking_ = true;
  const sockaddr_in address = systemAddress({kAnyAddress, port});
  if (!socket || !check(::bind(socket.descriptor(), asSystem(address), sizeof address))) return {};
  return socket;
}

bool Socket::close() { return socket_.reset() || failWith(errno); }

bool Socket::bind(Endpoint local) {
  int type = 0;
  socklen_t size = sizeof type;
  ::getsockopt(descriptor(), SOL_SOCKET, SO_TYPE, &type, &size);
  // For UDP the same option would let two programs share the port.
  const int on = 1;
  if (type == SOCK_STREAM) ::setsockopt(descriptor(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  const sockaddr_in address = systemAddress(local);
  return check(::bind(descriptor(), asSystem(address), sizeof address));
}

bool Socket::listen(int backlog) { return check(::listen(descriptor(), backlog)); }

Socket Socket::accept(Timeout timeout, Endpoint* peer) {
  if (timeout != kForever && !waitFor(POLLIN, timeout)) return {};
  sockaddr_in address{};
  socklen_t size = sizeof address;
  const ptrdiff_t accepted = uninterrupted([&] {
    size = sizeof address;
    return ::accept4(descriptor(), asSystem(address), &size,
                     SOCK_CLOEXEC | (nonBlocking_ ? SOCK_NONBLOCK : 0));
  });
  if (accepted < 0) {
    failWith(errno);
    return {};
  }
  if (peer != nullptr) *peer = endpointOf(address);
  sendAtOnce(static_cast<int>(accepted));
  Socket connection(Descriptor(static_cast<int>(accepted)));
  connection.nonBlocking_ = nonBlocking_;
  return connection;
}

bool Socket::connect(Endpoint peer, Timeout timeout) {
  const sockaddr_in address = systemAddress(peer);
  if (!nonBlocking_ && !setBlocking(descriptor(), false)) return false;
  const bool connected = ::connect(descriptor(), asSystem(address), sizeof address) == 0;
  const int reason = errno;
  if (nonBlocking_) return connected || failWith(reason == EINPROGRESS ? EAGAIN : reason);

  if (!connected) {
    if (reason != EINPROGRESS) return failWith(reason);
    if (!waitFor(POLLOUT, timeout)) return false;
    int outcome = 0;
    socklen_t size = sizeof outcome;
    if (!check(::getsockopt(descriptor(), SOL_SOCKET, SO_ERROR, &outcome, &size))) return false;
    if (outcome != 0) return failWith(outcome);
  }
  return setBlocking(descriptor(), true);
}

ptrdiff_t Socket::send(std::string_view bytes) {
  size_t sent = 0;
  do {
    const ptrdiff_t count = uninterrupted(
        [&] { return ::send(descriptor(), bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL); });
    if (count < 0) return result(count);
    sent += static_cast<size_t>(count);
  } while (sent < bytes.size() && !nonBlocking_);
  return static_cast<ptrdiff_t>(sent);
}

ptrdiff_t Socket::receive(char* buffer, size_t size) {
  return result(uninterrupted([&] { return ::recv(descriptor(), buffer, size, 0); }));
}

ptrdiff_t Socket::sendTo(std::string_view datagram, Endpoint peer) {
  const sockaddr_in address = systemAddress(peer);
  return result(uninterrupted([&] {
    return ::sendto(descriptor(), datagram.data(), datagram.size(), MSG_NOSIGNAL, asSystem(address),
                    sizeof address);
  }));
}

ptrdiff_t Socket::receiveFrom(char* buffer, size_t size, Endpoint& peer) {
  sockaddr_in address{};
  const ptrdiff_t count = uninterrupted([&] {
    socklen_t addressSize = sizeof address;
    return ::recvfrom(descriptor(), buffer, size, 0, asSystem(address), &addressSize);
  });
  if (count >= 0) peer = endpointOf(address);
  return result(count);
}

bool Socket::setNonBlocking(bool nonBlocking) {
  if (!setBlocking(descriptor(), !nonBlocking)) return false;
  nonBlocking_ = nonBlocking;
  return true;
}

bool Socket::setTimeouts(Timeout receive, Timeout send) {
  const timeval receiveLimit = systemTimeout(receive);
  const timeval sendLimit = systemTimeout(send);
  return check(::setsockopt(descriptor(), SOL_SOCKET, SO_RCVTIMEO, &receiveLimit, sizeof receiveLimit)) &&
         check(::setsockopt(descriptor(), SOL_SOCKET, SO_SNDTIMEO, &sendLimit, sizeof sendLimit));
}

bool Socket::finishSending() { return check(::shutdown(descriptor(), SHUT_WR)); }

void Socket::interrupt() { ::shutdown(descriptor(), SHUT_RDWR); }

bool Socket::peerHasFinished() const {
  pollfd end{.fd = descriptor(), .events = POLLRDHUP, .revents = 0};
  return ::poll(&end, 1, 0) > 0;
}

Endpoint Socket::localEndpoint() const {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  ::getsockname(descriptor(), asSystem(address), &size);
  return endpointOf(address);
}

Endpoint Socket::peerEndpoint() const {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  ::getpeername(descriptor(), asSystem(address), &size);
  return endpointOf(address);
}

bool Socket::waitFor(short events, Timeout timeout) const {
  Watched watched{
      .descriptor = descriptor(), .read = (events & POLLIN) != 0, .write = (events & POLLOUT) != 0};
  const int ready = waitForAny({&watched, 1}, timeout);
  return ready > 0 || (ready == 0 && failWith(ETIMEDOUT));
}

ptrdiff_t Socket::result(ptrdiff_t systemResult) const {
  // A blocking socket would not wait any longer only because its time is over.
  if (systemResult < 0) failWith(errno == EAGAIN && !nonBlocking_ ? ETIMEDOUT : errno);
  return systemResult;
}

int waitForAny(std::span<Watched> watched, Timeout timeout) {
  std::vector<pollfd> items;
  items.reserve(watched.size());
  for (const Watched& item : watched) {
    const int events = (item.read ? POLLIN : 0) | (item.write ? POLLOUT : 0);
    items.push_back({.fd = item.descriptor, .events = static_cast<short>(events), .revents = 0});
  }

  const Deadline deadline(timeout);
  const ptrdiff_t ready =
      uninterrupted([&] { return ::poll(items.data(), items.size(), deadline.pollMilliseconds()); });
  if (ready < 0) failWith(errno);
  for (size_t i = 0; i < items.size(); ++i) {
    const int found = ready > 0 ? items[i].revents : 0;
    const int ended = found & (POLLHUP | POLLERR | POLLNVAL);
    watched[i].readable = watched[i].read && (found & POLLIN || ended);
    watched[i].writable = watched[i].write && (found & POLLOUT || ended);
  }
  return static_cast<int>(ready);
}

std::vector<uint32_t> lookUpHost(const std::string& name) {
  if (isInvalidHost(name)) {
    lastError = kHostNotFound;
    return {};
  }
  addrinfo wanted{};
  wanted.ai_family = AF_INET;
  wanted.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  const int error = ::getaddrinfo(name.c_str(), nullptr, &wanted, &found);
  if (error != 0) {
    lastError = error == EAI_NODATA || error == EAI_ADDRFAMILY ? kHostHasNoAddress : kHostNotFound;
    return {};
  }
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, ::freeaddrinfo);
  std::vector<uint32_t> addresses;
  for (const addrinfo* entry = found; entry != nullptr; entry = entry->ai_next) {
    const uint32_t address = endpointOf(*reinterpret_cast<const sockaddr_in*>(entry->ai_addr)).address;
    // For "localhost" glibc gives 127.0.0.1 once more where /etc/hosts also has it as ::1, as Debian's does.
    if (std::ranges::find(addresses, address) == addresses.end()) addresses.push_back(address);
  }
  return addresses;
}

std::vector<std::string> lookUpMailExchangers(const std::string& domain) {
  if (isInvalidHost(domain)) return {};
  struct __res_state resolver {};
  if (::res_ninit(&resolver) != 0) return {};
  const std::unique_ptr<struct __res_state, void (*)(res_state)> owner(&resolver, ::res_nclose);

  unsigned char answer[NS_MAXMSG];
  const int size = ::res_nquery(&resolver, domain.c_str(), ns_c_in, ns_t_mx, answer, sizeof answer);
  ns_msg message;
  if (size < 0 || ::ns_initparse(answer, std::min<int>(size, sizeof answer), &message) != 0) return {};

  std::multimap<unsigned, std::string> byPreference;
  for (int i = 0; i < ns_msg_count(message, ns_s_an); ++i) {
    ns_rr record;
    if (::ns_parserr(&message, ns_s_an, i, &record) != 0) return {};
    if (ns_rr_type(record) != ns_t_mx || ns_rr_rdlen(record) < 3) continue;
    const unsigned char* data = ns_rr_rdata(record);
    char host[NS_MAXDNAME];
    if (::dn_expand(ns_msg_base(message), ns_msg_end(message), data + 2, host, sizeof host) < 0) continue;
    byPreference.emplace(data[0] << 8 | data[1], host);
  }
  std::vector<std::string> hosts;
  for (const auto& [preference, host] : byPreference) hosts.push_back(host);
  return hosts;
}

}  // namespace Quellex::platform
