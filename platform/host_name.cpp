#include "platform/host_name.h"

#include <strings.h>

namespace Quellex::platform {

bool isInvalidHost(std::string_view host) {
  constexpr std::string_view kEnding = ".invalid";
  host = host.substr(0, host.rfind(':'));
  if (host.ends_with('.')) host.remove_suffix(1);
  return host.size() >= kEnding.size() &&
         ::strncasecmp(host.data() + host.size() - kEnding.size(), kEnding.data(), kEnding.size()) == 0;
}

}  // namespace Quellex::platform
