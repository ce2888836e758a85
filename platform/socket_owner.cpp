#include "platform/socket_owner.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>

namespace Quellex::platform {

namespace {

// Asks the kernel for the one socket with these two ends.
std::optional<UserId> ownerOf(Endpoint local, Endpoint remote) {
  struct {
    nlmsghdr header;
    inet_diag_req_v2 question;
  } request{};
  request.header.nlmsg_len = sizeof request;
  request.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
  request.header.nlmsg_flags = NLM_F_REQUEST;
  request.question.sdiag_family = AF_INET;
  request.question.sdiag_protocol = IPPROTO_TCP;
  request.question.idiag_states = ~0u;
  request.question.id = {.idiag_sport = htons(local.port),
                         .idiag_dport = htons(remote.port),
                         .idiag_src = {htonl(local.address)},
                         .idiag_dst = {htonl(remote.address)},
                         .idiag_if = 0,
                         .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}};

  struct {
    nlmsghdr header;
    inet_diag_msg socket;
  } reply{};
  const Descriptor kernel(::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  if (!kernel || ::send(kernel.get(), &request, sizeof request, 0) < 0) return std::nullopt;
  if (::recv(kernel.get(), &reply, sizeof reply, MSG_DONTWAIT) != sizeof reply) return std::nullopt;
  if (reply.header.nlmsg_type != SOCK_DIAG_BY_FAMILY) return std::nullopt;

  // For a connection that is gone the kernel answers with whoever listens on its port. A socket that
  // no program holds has no inode, and shows as root's.
  if (reply.socket.id.idiag_dport != htons(remote.port) || reply.socket.idiag_inode == 0) return std::nullopt;
  return reply.socket.idiag_uid;
}

}  // namespace

std::optional<UserId> peerOwner(const Socket& connection) {
  return ownerOf(connection.peerEndpoint(), connection.localEndpoint());
}

std::optional<UserId> listenerOwner(Endpoint listener) { return ownerOf(listener, {}); }

bool isOwnUserOrRoot(std::optional<UserId> user) { return user && (*user == 0 || *user == ::geteuid()); }

bool runsAsRoot() { return ::geteuid() == 0; }

bool isOutsider(std::optional<UserId> user) {
  constexpr UserId kStandIn = 65534;  // for all whom a container doesn't know; elsewhere the user "nobody"
  if (user != kStandIn) return false;
  std::ifstream known("/proc/self/uid_map");
  UserId first = 0, outside = 0, count = 0;
  return known >> first >> outside >> count && count != UINT32_MAX;
}

}  // namespace Quellex::platform
