#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/socket.h"

// The socket routines of the daemon's client. -1 is a failure; platform::lastSocketError() tells which.
namespace Quellex::admin {

inline platform::Socket CreateSocket() { return platform::Socket::tcp(); }
int ConnectSocket(platform::Socket& socket, const std::string& host, int32_t port, platform::Timeout timeout);
// Fails for an empty text, and when there is no room to send right now.
ptrdiff_t SendText(platform::Socket& socket, std::string_view text);
// Appends what has come. 0 when the peer has finished; -1 also when nothing has come yet.
ptrdiff_t ReceiveText(platform::Socket& socket, std::string& text);
bool IsWritable(const platform::Socket& socket);
bool IsReadable(const platform::Socket& socket);
std::optional<uint32_t> ResolveHost(const std::string& host);

std::string_view WinsockErrorText(int code);

}  // namespace Quellex::admin
