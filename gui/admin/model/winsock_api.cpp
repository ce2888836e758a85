/*
 * Wraps a platform socket in small calls that connect, send, receive and resolve a host, and puts
 * Winsock error numbers into words. Sending and receiving first ask whether the socket is ready at
 * this moment, so a caller that wants to wait has to do so itself and try again. Connecting is the
 * one call that takes a timeout.
 */
#include "gui/admin/model/winsock_api.h"

#include <sys/socket.h>

#include <utility>

#include "gui/admin/model/protocol_catalogue.h"

namespace Quellex::admin {
namespace {

// Searched from the front for an exact number, so the order carries no meaning. A number that
// isn't listed gets the fallback text of WinsockErrorText.
constexpr std::pair<int, std::string_view> kErrorTexts[] = {
    {10004, "Interrupted function call."},
    {10013, "Permission denied."},
    {10014, "Bad address."},
    {10022, "Invalid argument."},
    {10024, "Too many open files."},
    {10035, "Resource temporarily unavailable."},
    {10036, "Operation now in progress."},
    {10037, "Operation already in progress."},
    {10038, "Socket operation on nonsocket."},
    {10039, "Destination address required."},
    {10040, "Message too long."},
    {10041, "Protocol wrong type for socket."},
    {10042, "Bad protocol option."},
    {10043, "Protocol not supported."},
    {10044, "Socket type not supported."},
    {10045, "Operation not supported."},
    {10046, "Protocol family not supported."},
    {10047, "Address family not supported by protocol family."},
    {10048, "Address already in use."},
    {10049, "Cannot assign requested address."},
    {10050, "Network is down."},
    {10051, "Network is unreachable."},
    {10052, "Network dropped connection on reset."},
    {10053, "Software caused connection abort."},
    {10054, "Connection reset by peer."},
    {10055, "No buffer space available."},
    {10056, "Socket is already connected."},
    {10057, "Socket is not connected."},
    {10058, "Cannot send after socket shutdown."},
    {10060, "Connection timed out."},
    {10061, "Connection refused."},
    {10064, "Host is down."},
    {10065, "No route to host."},
    {10067, "Too many processes."},
    {10091, "Network subsystem is unavailable."},
    {10092, "Winsock.dll version out of range."},
    {10093, "Successful WSAStartup not yet performed."},
    {10101, "Graceful shutdown in progress."},
    {10107, "System call failure."},
    {10109, "Class type not found."},
    {11001, "Host not found."},
    {11002, "Nonauthoritative host not found."},
    {11003, "This is a nonrecoverable error."},
    {11004, "Valid name, no data record of requested type."},
};

// The zero timeout makes this a poll: it reports the state of the one descriptor and doesn't wait
// for it to change.
bool isReady(platform::Watched watched) {
  return platform::waitForAny({&watched, 1}, platform::Timeout::zero()) != 0;
}

}  // namespace

int ConnectSocket(platform::Socket& socket, const std::string& host, int32_t port,
                  platform::Timeout timeout) {
  CProtocol protocol;
  protocol.GetBySocketHandle(socket.descriptor());
  // These checks come before the lookup, so a bad argument costs no name query. The range of the
  // port must be settled before the cast to 16 bits below, where 65,536 would turn into 0.
  if (protocol.AddressFamily != AF_INET || host.empty() || port < 1 || port > 65'535) return -1;
  const auto address = ResolveHost(host);
  // The timeout is handed to connect alone; the lookup above doesn't get it.
  return address && socket.connect({*address, static_cast<uint16_t>(port)}, timeout) ? 0 : -1;
}

ptrdiff_t SendText(platform::Socket& socket, std::string_view text) {
  return !text.empty() && IsWritable(socket) ? socket.send(text) : -1;
}

ptrdiff_t ReceiveText(platform::Socket& socket, std::string& text) {
  char buffer[8192];
  // One call takes at most 8192 bytes, so a longer answer needs several calls, with `text`
  // gathering the pieces.
  const ptrdiff_t count = IsReadable(socket) ? socket.receive(buffer, sizeof buffer) : -1;
  // Without this test a count of -1 would become a huge size in the cast.
  if (count > 0) text.append(buffer, static_cast<size_t>(count));
  return count;
}

bool IsWritable(const platform::Socket& socket) {
  return isReady({.descriptor = socket.descriptor(), .read = false, .write = true});
}

bool IsReadable(const platform::Socket& socket) { return isReady({.descriptor = socket.descriptor()}); }

std::optional<uint32_t> ResolveHost(const std::string& host) {
  const std::vector<uint32_t> addresses = platform::lookUpHost(host);
  // Only the first address is used; when a host has several, the others aren't tried.
  return addresses.empty() ? std::nullopt : std::optional(addresses.front());
}

std::string_view WinsockErrorText(int code) {
  for (const auto& [number, text] : kErrorTexts) {
    if (number == code) return text;
  }
  return "Unknown error.";
}

}  // namespace Quellex::admin
