#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "apps/common/logger.h"
#include "apps/qxrelay/proxy_config.h"

namespace Quellex {

// Connects the SMTP gateway to the mail server behind it: a mail exchanger of the domain `mx_lookup`,
// the preferred first; else one of `outgoing_server`, beginning anywhere, so that several share the
// load; else this machine. Tries each once. False, with the reason in the log, when none can be reached.
bool connectDownstream(const ProxyConfig& config, Logger& logger,
                       const std::function<bool(const std::string& host, int32_t port)>& connect);

}  // namespace Quellex
