#pragma once

#include <string_view>

namespace Quellex::platform {

// True for a host, with or without ":port", that ends in ".invalid". Nobody is there: such a
// name is not looked up and not handed to a proxy.
bool isInvalidHost(std::string_view host);

}  // namespace Quellex::platform
