/*
 * Carries the proxy's connections over platform sockets, logs failures and turns error numbers
 * into text. A TcpSocket starts without a socket; bind(), accept() or a connect call puts one into
 * socket_, and a listener needs bind() and then listen() before another object can accept() from
 * it. connect() only finds the addresses and leaves the attempts to connectToAny().
 * graceful_close() works on the bare platform socket, which TcpSocket hands out through socket().
 */
#include "apps/common/tcp_socket.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "engine/base/text.h"

namespace Quellex {
namespace {

struct ErrorText {
  int code;
  const char* text;
};

constexpr ErrorText kErrorTexts[] = {
    {0, "No error"},
    {10004, "Interrupted system call"},
    {10009, "Bad file number"},
    {10013, "Permission denied"},
    {10014, "Bad address"},
    {10022, "Invalid argument"},
    {10024, "Too many open sockets"},
    {10035, "Operation would block"},
    {10036, "Operation now in progress"},
    {10037, "Operation already in progress"},
    {10038, "Socket operation on non-socket"},
    {10039, "Destination address required"},
    {10040, "Message too long"},
    {10041, "Protocol wrong type for socket"},
    {10042, "Bad protocol option"},
    {10043, "Protocol not supported"},
    {10044, "Socket type not supported"},
    {10045, "Operation not supported on socket"},
    {10046, "Protocol family not supported"},
    {10047, "Address family not supported"},
    {10048, "Address already in use"},
    {10049, "Can't assign requested address"},
    {10050, "Network is down"},
    {10051, "Network is unreachable"},
    {10052, "Net connection reset"},
    {10053, "Software caused connection abort"},
    {10054, "Connection reset by peer"},
    {10055, "No buffer space available"},
    {10056, "Socket is already connected"},
    {10057, "Socket is not connected"},
    {10058, "Can't send after socket shutdown"},
    {10059, "Too many references, can't splice"},
    {10060, "Connection timed out"},
    {10061, "Connection refused"},
    {10062, "Too many levels of symbolic links"},
    {10063, "File name too long"},
    {10064, "Host is down"},
    {10065, "No route to host"},
    {10066, "Directory not empty"},
    {10067, "Too many processes"},
    {10068, "Too many users"},
    {10069, "Disc quota exceeded"},
    {10070, "Stale NFS file handle"},
    {10071, "Too many levels of remote in path"},
    {10091, "Network system is unavailable"},
    {10092, "Winsock version out of range"},
    {10093, "WSAStartup not yet called"},
    {10101, "Graceful shutdown in progress"},
    {11001, "Host not found"},
    {11004, "No host data of that type was found"},
};

constexpr bool before(const ErrorText& a, const ErrorText& b) { return a.code < b.code; }
// winsock_error_string() searches by halves and would miss codes in a table out of order. A new
// row in the wrong place therefore stops the build.
static_assert(std::is_sorted(std::begin(kErrorTexts), std::end(kErrorTexts), before));

}  // namespace

// Port 0 lets the system choose. The report still says 0, since it prints what was asked for; the
// real port comes from the socket's local endpoint.
int TcpSocket::bind(const std::string& address, uint16_t port) {
  socket_ = platform::Socket::tcp();
  if (!socket_) {
    logger_.log(Logger::Level::error,
                formatString("Could not open listening socket, errno:%d", platform::lastSocketError()));
    return -1;
  }
  const bool bound = socket_.bind({.address = ipFromString(address), .port = port});
  const char* shown = address.empty() ? "ALL" : address.c_str();
  logger_.report(formatString(
      bound ? "Listening to port: %d on address: %s" : "Could not bind to port: %d on address: %s", port,
      shown));
  return bound ? descriptor() : -1;
}

// A client that finds the queue full may believe that it is connected, and wait for a greeting for ever.
int TcpSocket::listen() {
  // How many connections may wait for accept(); the system may set a lower limit of its own.
  constexpr int kMostWaiting = 1024;
  return socket_.listen(kMostWaiting) ? descriptor() : -1;
}

int TcpSocket::accept(TcpSocket& listener) {
  platform::Endpoint peer;
  // Waits without limit. The new socket is stored only after success, so a failure leaves this
  // object's earlier socket and peer address as they were.
  platform::Socket accepted = listener.socket_.accept(platform::kForever, &peer);
  if (!accepted) return -1;
  socket_ = std::move(accepted);
  peerAddress_ = ipToString(peer.address);
  return descriptor();
}

// The time starts to run in connectToAny(), so looking up the host is not covered by the timeout.
// An empty host skips the lookup and tries the one address kAnyAddress.
int TcpSocket::connect(const std::string& host, uint16_t port, platform::Timeout timeout) {
  return connectToAny(host.empty() ? std::vector{platform::kAnyAddress} : platform::lookUpHost(host), port,
                      timeout);
}

int TcpSocket::connectToAny(const std::vector<uint32_t>& addresses, uint16_t port,
                            platform::Timeout timeout) {
  const platform::Deadline deadline(timeout);
  // Counts the addresses left, this one included. With one second for three addresses the first
  // gets about 333 ms; if it refuses at once, the second gets about 500 ms and the last all that
  // remains.
  auto untried = static_cast<int64_t>(addresses.size());
  for (const uint32_t address : addresses) {
    // Each attempt takes a new socket, because one whose connect failed can't be relied on for
    // another try.
    socket_ = platform::Socket::tcp();
    // One that never answers leaves time for the others.
    const platform::Timeout share = deadline.remaining() / untried--;
    if (socket_ && socket_.connect({.address = address, .port = port}, share)) {
      peerAddress_ = ipToString(address);
      return descriptor();
    }
  }
  // Lets go of the last failed socket, so that descriptor() gives -1. An empty address list comes
  // straight here.
  socket_ = {};
  return -1;
}

ptrdiff_t TcpSocket::send_bytes(std::string_view bytes) { return bytes.empty() ? 0 : socket_.send(bytes); }

// Only a negative count is logged; 0, the peer's regular end, is passed on silently.
ptrdiff_t TcpSocket::recv_bytes(char* buffer, size_t size) {
  const ptrdiff_t count = socket_.receive(buffer, size);
  if (count < 0)
    logger_.log(Logger::Level::error, "TCP read error.  " + error_text(platform::lastSocketError()));
  return count;
}

// An empty socket_ skips the call, so closing twice does no harm. A failure shows only in the log.
bool TcpSocket::close() {
  if (socket_ && !socket_.close()) {
    logger_.log(Logger::Level::error, "Closesocket " + error_text(platform::lastSocketError()));
  }
  return true;
}

// Only two codes get words here. Others, such as 10060, give the number and two trailing blanks;
// the full table serves winsock_error_string().
std::string TcpSocket::error_text(int code) {
  std::string text = formatString("Winsock Error Number : %d.  ", code);
  if (code == 10053) text += "Software caused connection abort.";
  if (code == platform::kSocketReset) text += "Connection reset by peer.";
  return text;
}

std::string winsock_error_string(std::string_view prefix, int code) {
  if (code == 0) code = platform::lastSocketError();
  // Gives the first row whose code is not smaller, which need not be the one sought: 10030 lands
  // on 10035. Hence the comparison below, after the test for the table's end.
  const ErrorText* entry =
      std::lower_bound(std::begin(kErrorTexts), std::end(kErrorTexts), ErrorText{code, ""}, before);
  const bool known = entry != std::end(kErrorTexts) && entry->code == code;
  std::string text(prefix);
  text += formatString(": %s (%d)", known ? entry->text : "unknown error", code);
  // Cuts to 255 bytes, and with a long prefix the message itself is lost. The minimum keeps
  // resize() from padding shorter texts with zero bytes.
  text.resize(std::min<size_t>(text.size(), 255));
  return text;
}

bool graceful_close(platform::Socket& socket, platform::Timeout patience) {
  // Ends only our direction. The peer can then see the end of the data and finish, while we still
  // receive.
  if (!socket.finishSending()) return false;
  const platform::Deadline deadline(patience);
  char unexpected[2048];
  do {
    // Set anew in each round to what is left, so that a peer sending a little at a time can't
    // stretch the total. The loop receives at least once, even with no patience given.
    socket.setTimeouts(deadline.remaining(), deadline.remaining());
    const ptrdiff_t count = socket.receive(unexpected, sizeof unexpected);
    if (count < 0) return false;
    // Only 0 means that the peer has finished as well; a receive that runs out of time has left by
    // the line above.
    if (count == 0) return socket.close();
    std::fprintf(stderr, "\nFYI, received %td unexpected bytes during shutdown.\n", count);
  } while (!deadline.passed());
  return false;
}

}  // namespace Quellex
