#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "apps/common/option_store.h"

namespace Quellex {

// The settings of quellex.conf as the daemon, the launcher and the updater read them. A fresh record
// holds the defaults; read_config_file() fills it.
struct DesktopConfig {
  // ---- Passed on to the engine under the same names
  std::string approved_ip_list;
  std::string auto_training_threshold = "1:99";
  std::string blocked_charset_list;
  std::string blocked_country_list;
  std::string blocked_ip_list;
  bool convert_unicode = true;
  std::string dbg_logfile;
  int32_t dbg_verbose_level = 0;  // from 8 up the daemon logs requests and replies, too
  bool enable_all_spf = false;
  bool enable_country_training = true;
  bool enable_filecleanup_on_retrieve = true;
  bool enable_filemerge_on_reload = true;
  bool enable_msf = false;
  bool enable_realtime_spf = false;
  bool enable_rules = true;
  bool enable_training_updates = true;
  bool enable_word_training = true;
  bool full_training_weight = false;
  std::string home_country_list;
  std::string home_language_list;
  std::string ignored_ip_list;
  int32_t max_word_entries = 50'000;
  int32_t message_readsize = 100'000'000;
  int32_t message_scansize = 20'000;
  int32_t min_training = 100;
  int32_t msf_bulk_threshold = 5;
  int32_t msf_cleanup_threshold = 5;
  int32_t msf_match_threshold = 65;
  int32_t msf_max_entries = 5'000;
  bool netcheck = false;  // only the user's own yes counts; scoring requests are counted only while it is on
  std::string livefeed;   // the default is the site's
  std::string netcheck_threshold = "1:99";
  int32_t rbl_max_ips = 4;
  std::string rbl_list;
  std::string rbl_threshold = "1:99";
  int32_t rbl_timeout = 5;
  std::string retrieverules_list;
  std::string rule_weights;
  int32_t ruleupdate = 3'600;
  int32_t scoring_timeout = 5;
  int32_t sntimeout = 5;  // fixed
  int32_t spam_threshold = 100;
  int32_t spam_timeout = 5;
  int32_t spf_fail_weight = 10;
  int32_t spf_helo_fail_weight = 10;
  int32_t spf_helo_neutral_weight = 0;
  int32_t spf_helo_none_weight = 0;
  int32_t spf_helo_pass_weight = 0;
  int32_t spf_helo_permerror_weight = 0;
  int32_t spf_helo_softfail_weight = 10;
  int32_t spf_helo_temperror_weight = 0;
  std::string spf_list;
  int32_t spf_neutral_weight = 0;
  int32_t spf_none_weight = 0;
  int32_t spf_pass_weight = 0;
  int32_t spf_permerror_weight = 0;
  int32_t spf_softfail_weight = 5;
  int32_t spf_temperror_weight = 0;
  std::string spoofed_sender_list;
  int32_t target_throughput = 0;
  int32_t training_write_buffer = 100;
  bool use_both_mimesections = true;
  bool use_score_history = false;
  bool use_score_offsets = false;
  bool verbose = false;

  // ---- For the daemon itself
  int32_t qxserve_port = 8888;  // the first port it tries, from 1 to 65535
  bool use_proxy_server = false;
  std::string proxy_host;    // "host:port"
  std::string proxy_server;  // host and port where `proxy_host` doesn't hold both
  std::string proxy_port;
  std::string proxy_userpwd;  // "user:scrambled password"
  int32_t extrainfo_verbose_level = 0;

  // ---- For the launcher and the updater
  bool oe_scan = true;
  int32_t oe_scan_frequency = 86'400;  // see scanInterval()
  std::string proxy_password;          // in the clear, where `proxy_userpwd` holds none

  // ---- Of the proxy and the mail program's plug-in: read, and at most logged
  std::string config_file = "quellex.conf";
  std::string config_dir;
  bool add_scoring_summary = false;
  bool enable_fingerprint_cache = false;
  bool enable_spf = true;
  bool extended_rules = false;
  bool extended_rules2 = false;
  int32_t oe_process_timer = 10;  // 1 at the least
  int32_t oe_spam = 0;            // without its option it follows `spam_subject`
  std::string protocol = "pop3";
  bool rbl_multi_hit = false;  // reaches the engine under another name, among `derivedOptions`
  bool restrict_to_me = false;
  bool retrieve_incr_only = false;
  int32_t spam_flag = 0;
  int32_t spam_subject = 90;
  int32_t tmf = 5;
  bool use_internal_rpc = false;
  bool use_previous_from = true;
  bool use_secure_https = true;

  void apply_options(std::span<const std::string> arguments);

  struct EngineOption {
    std::string name;
    std::string value;
  };
  // What the engine gets, in the order in which it gets it.
  std::vector<EngineOption> engineOptions() const;

  // Two parts of it. The engine can't read the derived ones from the file, so it needs them at its start,
  // too.
  std::vector<EngineOption> writtenOptions;
  std::vector<EngineOption> derivedOptions;

  // The value of a key for a log, with 1 and 0 for yes and no. Empty for a key that no field takes.
  std::string listed(std::string_view key) const;
};

}  // namespace Quellex
