#include "apps/common/desktop_config.h"

namespace Quellex {
namespace {

using Config = DesktopConfig;

constexpr RecordOption<Config> kOptions[] = {
    {"--qxserve_port", &Config::qxserve_port},
    {"--dbg_verbose_level", &Config::dbg_verbose_level},
    {"--netcheck", &Config::netcheck},
    {"--extrainfo_verbose_level", &Config::extrainfo_verbose_level, 2},
    {"--oe_scan", &Config::oe_scan},
    {"--oe_scan_frequency", &Config::oe_scan_frequency},
    {"--use_proxy_server", &Config::use_proxy_server},
    {"--proxy_host", &Config::proxy_host},
    {"--proxy_userpwd", &Config::proxy_userpwd},
    {"--proxy_password", &Config::proxy_password},
};

}  // namespace

void DesktopConfig::apply_options(const OptionStore& options) {
  applyOptions<DesktopConfig>(options, kOptions, *this);
  // A slip of the pen must not keep the daemon from its work: clients learn the port anyway.
  if (qxserve_port < 1 || qxserve_port > 65'535) qxserve_port = DesktopConfig().qxserve_port;
}

}  // namespace Quellex
