#pragma once

#include <cstdint>
#include <string>

#include "apps/common/option_store.h"
#include "apps/common/silent_settings.h"

namespace Quellex {

// The settings of the mail proxy. It reads the same quellex.conf as the engine and the scoring
// daemon, and so knows some keys on which it doesn't act. Numbers are not checked here.
struct ProxyConfig {
  // Copies every option that is present into its field: a source applied later wins option by
  // option. Texts without a value keep what they had,
  // but for config_file, which is then empty.
  void apply_options(const OptionStore& options);

  // ---- Listening and sessions
  // In lower case; "pop..." makes a POP3 proxy, anything else an SMTP gateway.
  std::string protocol{silentSetting("protocol")};
  bool isPop3() const { return protocol.starts_with("pop"); }
  std::string bind_address = {};
  int32_t listen_port = silentNumber("listen_port");
  int32_t connection_limit = 50;
  int32_t idle_timeout = 1800;  // seconds; 0 is no limit
  bool inetd_mode = false;

  // ---- Where the settings are
  std::string config_dir = "/etc/quellex/conf";
  std::string config_file = "quellex.conf";  // in config_dir, or a full path; empty: none is read
  bool dynamic_conf = false;                 // read everything again before each connection

  // ---- Scoring and marking; a threshold of 0 is off
  int32_t scoring_timeout = silentNumber("scoring_timeout");  // seconds; 0 is no limit
  int32_t spam_reject = 0;
  int32_t spam_flag = 0;
  int32_t spam_subject = 0;
  bool add_scoring_summary = false;

  // ---- SMTP gateway
  std::string outgoing_server = {};  // "host[:port]", several with "," between them
  int32_t outgoing_port = 25;
  std::string mx_lookup = {};
  bool esmtp_mode = false;
  std::string strip_rcpt_domain = {};
  std::string strip_rcpt_defdomain = {};

  // ---- The HTTP proxy on the way to web-mail services
  bool use_proxy_server = false;
  std::string proxy_host = {};
  std::string proxy_userpwd = {};

  // Above 5 web-mail requests are traced on standard error, above 7 also each scoring on standard output.
  int32_t dbg_verbose_level = 0;

  // ---- Known, without an effect on the proxy
  bool debug = false;
  bool quiet = true;
  std::string user = "nobody";
  std::string group = "nobody";
  std::string log_facility = "mail";
  int32_t qxserve_port = silentNumber("qxserve_port");  // the daemon tells its port in the settings store
  bool use_internal_rpc = false;
  bool use_secure_http = true;
  int32_t netcheck_timeout = 300;
  bool restrict_to_me = false;
  std::string proxy_server = {};
  std::string proxy_port = {};
  int32_t tmf = 5;
  bool use_previous_from = true;
};

// What "-h" shows.
std::string usageText();

}  // namespace Quellex
