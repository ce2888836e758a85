#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/clock.h"
#include "platform/descriptor.h"

namespace Quellex::platform {

// An IPv4 address and port, both in the machine's byte order: 127.0.0.1 is 0x7f000001.
struct Endpoint {
  uint32_t address = 0;
  uint16_t port = 0;

  bool operator==(const Endpoint&) const = default;
};

inline constexpr uint32_t kAnyAddress = 0;
inline constexpr uint32_t kLoopbackAddress = 0x7f000001;

// The error numbers that callers, logs and peers of this system know. More of them can occur.
inline constexpr int kSocketTooManyOpen = 10024;
inline constexpr int kSocketWouldBlock = 10035;
inline constexpr int kSocketAddressInUse = 10048;
inline constexpr int kSocketReset = 10054;
inline constexpr int kSocketTimedOut = 10060;
inline constexpr int kSocketRefused = 10061;
inline constexpr int kHostNotFound = 11001;
inline constexpr int kHostHasNoAddress = 11004;

// What the last call of this header that failed on this thread failed with; successes leave
// it alone. 0 when none failed.
int lastSocketError();
// The number for an errno value; 10022 (invalid argument) for one without a counterpart.
int socketErrorFromErrno(int errnoValue);

// One TCP or UDP socket over IPv4. Failures are reported by the result and lastSocketError().
// Every send goes out at once: gather small pieces before.
// A peer that went away never raises SIGPIPE, and no program started meanwhile inherits the
// socket. One thread uses a socket at a time; but one may send while another receives, and any
// may call interrupt().
class Socket {
 public:
  Socket() = default;                                                 // no socket
  explicit Socket(Descriptor socket) : socket_(std::move(socket)) {}  // takes over an open one
  static Socket tcp();
  static Socket udp();
  // One that doesn't block, on that port of every address; 0 leaves the port to the system.
  static Socket udpAt(uint16_t port);

  explicit operator bool() const { return static_cast<bool>(socket_); }
  int descriptor() const { return socket_.get(); }
  // False when closing reported an error. The socket is closed in any case.
  bool close();

  // A TCP port that only old, closed connections still use can be bound at once.
  bool bind(Endpoint local);
  bool listen(int backlog);
  // No socket after a failure or timeout. A listener that doesn't block gives connections that don't.
  Socket accept(Timeout timeout = kForever, Endpoint* peer = nullptr);
  // For UDP it fixes the peer. After a failure or timeout close the socket.
  bool connect(Endpoint peer, Timeout timeout = kForever);

  // Bytes sent or received, -1 on failure. Receiving 0 bytes means that the peer has finished.
  // On a blocking socket send() returns when everything is sent.
  ptrdiff_t send(std::string_view bytes);
  ptrdiff_t receive(char* buffer, size_t size);
  ptrdiff_t sendTo(std::string_view datagram, Endpoint peer);
  ptrdiff_t receiveFrom(char* buffer, size_t size, Endpoint& peer);

  // Calls that would wait fail with kSocketWouldBlock instead.
  bool setNonBlocking(bool nonBlocking);
  // How long one wait of a blocking call may last, for the peer's next bytes or for room to
  // send; after that it fails with kSocketTimedOut.
  bool setTimeouts(Timeout receive, Timeout send);

  // Tells the peer that nothing more comes; receiving goes on.
  bool finishSending();
  // Ends the connection or the listening at once: calls that wait on other threads return.
  void interrupt();
  // Whether the peer sends nothing more, also while there is something of it to receive.
  bool peerHasFinished() const;

  // The zero endpoint when there is none.
  Endpoint localEndpoint() const;
  Endpoint peerEndpoint() const;

 private:
  bool waitFor(short events, Timeout timeout) const;
  ptrdiff_t result(ptrdiff_t systemResult) const;

  Descriptor socket_;
  bool nonBlocking_ = false;
};

// One descriptor that waitForAny() watches, and what it found.
struct Watched {
  int descriptor = -1;  // -1 is skipped
  bool read = true;     // in: wake when there is something to read, accept or an end
  bool write = false;   // in: wake when there is room to send, or a connect has ended
  bool readable = false;
  bool writable = false;
};

// Waits until one of them is ready. The number of ready ones, 0 after a timeout, -1 on failure.
// Errors of a descriptor show as ready: the next call on it tells. Wake the loop with WakeUp.
int waitForAny(std::span<Watched> watched, Timeout timeout = kForever);

// The IPv4 addresses of a host name or dotted address, in the resolver's order. Empty on
// failure, with kHostNotFound or kHostHasNoAddress in lastSocketError().
std::vector<uint32_t> lookUpHost(const std::string& name);

// The hosts that take a domain's mail, the preferred ones first. Empty when there are none or no
// name server answers.
std::vector<std::string> lookUpMailExchangers(const std::string& domain);

}  // namespace Quellex::platform
