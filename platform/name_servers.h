#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Quellex::platform {

inline constexpr char kResolverFile[] = "/etc/resolv.conf";

// The IPv4 addresses of the "nameserver" lines of a resolver file, in their order, each with its first
// number in the highest byte. None when the file can't be read.
std::vector<uint32_t> nameServers(const std::string& resolverFile = kResolverFile);

}  // namespace Quellex::platform
