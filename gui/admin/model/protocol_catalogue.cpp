/*
 * Describes socket protocols in the form of a CProtocol, either from fixed facts about TCP and UDP
 * or by asking an open socket. CProtocols starts with those two entries and keeps each protocol
 * and its key at the same position in two containers. Callers count positions from 1, and a failed
 * query becomes a warning through the Messenger.
 */
#include "gui/admin/model/protocol_catalogue.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>

#include "engine/base/text.h"
#include "gui/admin/model/winsock_api.h"
#include "platform/socket.h"

namespace Quellex::admin {
namespace {

constexpr std::pair<int, std::string_view> kWarnings[] = {
    {10014, "The name parameter is not a valid part of the user address space."},
    {10024, "No more socket descriptors are available."},
    {10041, "The specified protocol is the wrong type for this socket."},
    {10043, "The specified protocol is not supported."},
    {10044, "The specified socket type is not supported in this address family."},
    {10047, "The specified address family is not supported."},
    {10050, "The network subsystem has failed."},
    {10055, "No buffer space is available. The socket cannot be created."},
    {10093, "A successful WSAStartup call must occur before using this function."},
    {11001, "Authoritative answer host not found."},
    {11002, "Nonauthoritative host not found, or server failure."},
    {11003, "A nonrecoverable error occurred."},
    {11004, "Valid name, no data record of requested type."},
};

// Texts in kWarnings take precedence; a code that is not there, such as 10038, gets the general
// text from WinsockErrorText.
std::string_view warningFor(int code) {
  for (const auto& [number, text] : kWarnings) {
    if (number == code) return text;
  }
  return WinsockErrorText(code);
}

CProtocol describe(int family, int type, int protocol) {
  const bool stream = type == SOCK_STREAM;
  const bool tcp = protocol == IPPROTO_TCP;
  const bool udp = protocol == IPPROTO_UDP;
  const int32_t addressSize = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
  // A UDP message holds at most 65,507 bytes over IPv4: 65,535 less 20 for the IP header and 8 for
  // the UDP header. Other protocols get 0.
  return {.Connectionless = type == SOCK_DGRAM,
          .GuaranteedDelivery = stream,
          .GuaranteedOrder = stream,
          .MessageOriented = !stream,
          .GracefulClose = stream,
          .ExpeditedData = tcp,
          .SupportBroadcast = udp,
          .SupportMultipoint = udp,
          .IFSHandles = true,
          .MatchesProtocolZero = tcp || udp,
          .AddressFamily = family,
          .MaxSockAddr = addressSize,
          .MinSockAddr = addressSize,
          .SocketType = type,
          .Protocol = protocol,
          .MessageSize = udp ? 65'507 : 0,
          .ProtocolName = tcp ? "TCP" : (udp ? "UDP" : "")};
}

bool readOption(int socket, int name, int& value) {
  socklen_t size = sizeof value;
  return ::getsockopt(socket, SOL_SOCKET, name, &value, &size) == 0;
}

}  // namespace

bool CProtocol::GetBySocketHandle(int socket) {
  int family = 0, type = 0, protocol = 0;
  // All three options are read before the object is overwritten, so a failure leaves it as it was.
  // Evaluation stops at the first failure, which keeps its errno for the caller.
  if (!readOption(socket, SO_DOMAIN, family) || !readOption(socket, SO_TYPE, type) ||
      !readOption(socket, SO_PROTOCOL, protocol)) {
    return false;
  }
  *this = describe(family, type, protocol);
  return true;
}

CProtocols::CProtocols() {
  Add(describe(AF_INET, SOCK_STREAM, IPPROTO_TCP));
  Add(describe(AF_INET, SOCK_DGRAM, IPPROTO_UDP));
}

CProtocol& CProtocols::Add(CProtocol protocol, std::string key) {
  keys_.push_back(std::move(key));
  return protocols_.emplace_back(std::move(protocol));
}

void CProtocols::Remove(size_t index) {
  // The index counts from 1, so Remove(1) erases element 0. Both containers must lose the same
  // position, or later keys would name the wrong protocol.
  Item(index);
  protocols_.erase(protocols_.begin() + static_cast<ptrdiff_t>(index - 1));
  keys_.erase(keys_.begin() + static_cast<ptrdiff_t>(index - 1));
}

size_t CProtocols::indexOf(std::string_view key) const {
  for (size_t i = 0; i < keys_.size(); ++i) {
    // An empty key matches nothing, even an entry stored with an empty key. The result counts from
    // 1, which leaves 0 to mean "not found".
    if (!key.empty() && equalNoCase(keys_[i], key)) return i + 1;
  }
  return 0;
}

std::optional<CProtocol> CProtocols::GetProtocolInfoBySocketHandle(int socket, Messenger& messenger) {
  CProtocol protocol;
  if (protocol.GetBySocketHandle(socket)) return protocol;
  // Here errno still comes from the failed getsockopt, so no other call may be put before this.
  messenger.tell({.text = std::string(warningFor(platform::socketErrorFromErrno(errno))),
                  .kind = Notice::Kind::warning});
  return {};
}

}  // namespace Quellex::admin
