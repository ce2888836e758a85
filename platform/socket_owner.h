#pragma once

#include <cstdint>
#include <optional>

#include "platform/socket.h"

// Whose program stands at the other end of a TCP connection within this machine. Every user can
// listen on a free port and connect to any.
namespace Quellex::platform {

using UserId = uint32_t;

// Nothing when the other end is nobody's: closed, not accepted yet, or on another machine.
std::optional<UserId> peerOwner(const Socket& connection);
// Nothing when nobody listens there.
std::optional<UserId> listenerOwner(Endpoint listener);

bool isOwnUserOrRoot(std::optional<UserId> user);
bool runsAsRoot();
// True for a user of the machine whom the container around this program doesn't know. Its root may be
// anybody.
bool isOutsider(std::optional<UserId> user);

}  // namespace Quellex::platform
