#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "apps/common/logger.h"
#include "apps/qxrelay/proxy_config.h"

namespace Quellex {

// Connects the SMTP gateway to one of the mail servers that the user has set, or to this machine
// when there is none. Begins anywhere in the list, so that several servers share the load, and tries
// each once. False, with the reason in the log, when none can be reached.
bool connectDownstream(const ProxyConfig& config, Logger& logger,
                       const std::function<bool(const std::string& host, int32_t port)>& connect);

}  // namespace Quellex
