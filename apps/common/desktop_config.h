#pragma once

#include <cstdint>
#include <string>

#include "apps/common/option_store.h"
#include "apps/common/silent_settings.h"

namespace Quellex {

// The settings that the daemon, the launcher and the updater use themselves. A fresh record holds what counts
// without a file; read_config_file() fills it.
struct DesktopConfig {
  // ---- The daemon
  int32_t qxserve_port = silentNumber("qxserve_port");  // the first port it tries, from 1 to 65535
  int32_t dbg_verbose_level = 0;                        // from 8 up it logs requests and replies
  bool netcheck = false;                                // it counts scoring requests
  int32_t extrainfo_verbose_level = 0;

  // ---- The launcher
  bool oe_scan = silentSwitch("oe_scan");
  int32_t oe_scan_frequency = silentNumber("oe_scan_frequency");  // see scanInterval()

  // ---- The updater
  bool use_proxy_server = false;
  std::string proxy_host;      // "host:port"
  std::string proxy_userpwd;   // "user:scrambled password"
  std::string proxy_password;  // in the clear, where `proxy_userpwd` holds none

  void apply_options(const OptionStore& options);
};

}  // namespace Quellex
