#include "apps/common/desktop_config.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

using Row = RecordOption<DesktopConfig>;
using Config = DesktopConfig;

const Row kEngineOptions[] = {
    {"--approved_ip_list", &Config::approved_ip_list},
    {"--auto_training_threshold", &Config::auto_training_threshold},
    {"--blocked_charset_list", &Config::blocked_charset_list},
    {"--blocked_country_list", &Config::blocked_country_list},
    {"--blocked_ip_list", &Config::blocked_ip_list},
    {"--convert_unicode", &Config::convert_unicode},
    {"--dbg_logfile", &Config::dbg_logfile},
    {"--dbg_verbose_level", &Config::dbg_verbose_level},
    {"--enable_all_spf", &Config::enable_all_spf},
    {"--enable_country_training", &Config::enable_country_training},
    {"--enable_filecleanup_on_retrieve", &Config::enable_filecleanup_on_retrieve},
    {"--enable_filemerge_on_reload", &Config::enable_filemerge_on_reload},
    {"--enable_msf", &Config::enable_msf},
    {"--enable_realtime_spf", &Config::enable_realtime_spf},
    {"--enable_rules", &Config::enable_rules},
    {"--enable_training_updates", &Config::enable_training_updates},
    {"--enable_word_training", &Config::enable_word_training},
    {"--full_training_weight", &Config::full_training_weight},
    {"--home_country_list", &Config::home_country_list},
    {"--home_language_list", &Config::home_language_list},
    {"--ignored_ip_list", &Config::ignored_ip_list},
    {"--max_word_entries", &Config::max_word_entries},
    {"--message_readsize", &Config::message_readsize},
    {"--message_scansize", &Config::message_scansize},
    {"--min_training", &Config::min_training},
    {"--msf_bulk_threshold", &Config::msf_bulk_threshold},
    {"--msf_cleanup_threshold", &Config::msf_cleanup_threshold},
    {"--msf_match_threshold", &Config::msf_match_threshold},
    {"--msf_max_entries", &Config::msf_max_entries},
    {"--netcheck", &Config::netcheck},
    {"--livefeed", &Config::livefeed},
    {"--netcheck_threshold", &Config::netcheck_threshold},
    {"--rbl_max_ips", &Config::rbl_max_ips},
    {"--rbl_list", &Config::rbl_list},
    {"--rbl_threshold", &Config::rbl_threshold},
    {"--rbl_timeout", &Config::rbl_timeout},
    {"--retrieverules_list", &Config::retrieverules_list},
    {"--rule_weights", &Config::rule_weights},
    {"--ruleupdate", &Config::ruleupdate},
    {"--scoring_timeout", &Config::scoring_timeout},
    {"--spam_threshold", &Config::spam_threshold},
    {"--spam_timeout", &Config::spam_timeout},
    {"--spf_fail_weight", &Config::spf_fail_weight},
    {"--spf_helo_fail_weight", &Config::spf_helo_fail_weight},
    {"--spf_helo_neutral_weight", &Config::spf_helo_neutral_weight},
    {"--spf_helo_none_weight", &Config::spf_helo_none_weight},
    {"--spf_helo_pass_weight", &Config::spf_helo_pass_weight},
    {"--spf_helo_permerror_weight", &Config::spf_helo_permerror_weight},
    {"--spf_helo_softfail_weight", &Config::spf_helo_softfail_weight},
    {"--spf_helo_temperror_weight", &Config::spf_helo_temperror_weight},
    {"--spf_list", &Config::spf_list},
    {"--spf_neutral_weight", &Config::spf_neutral_weight},
    {"--spf_none_weight", &Config::spf_none_weight},
    {"--spf_pass_weight", &Config::spf_pass_weight},
    {"--spf_permerror_weight", &Config::spf_permerror_weight},
    {"--spf_softfail_weight", &Config::spf_softfail_weight},
    {"--spf_temperror_weight", &Config::spf_temperror_weight},
    {"--spoofed_sender_list", &Config::spoofed_sender_list},
    {"--target_throughput", &Config::target_throughput},
    {"--training_write_buffer", &Config::training_write_buffer, 5},
    {"--use_both_mimesections", &Config::use_both_mimesections},
    {"--use_score_history", &Config::use_score_history},
    {"--use_score_offsets", &Config::use_score_offsets},
    {"--verbose", &Config::verbose},
};

const Row kOwnOptions[] = {
    {"--qxserve_port", &Config::qxserve_port},
    {"--use_proxy_server", &Config::use_proxy_server},
    {"--proxy_host", &Config::proxy_host},
    {"--proxy_server", &Config::proxy_server},
    {"--proxy_port", &Config::proxy_port},
    {"--proxy_userpwd", &Config::proxy_userpwd},
    {"--extrainfo_verbose_level", &Config::extrainfo_verbose_level, 2},
    {"--oe_scan", &Config::oe_scan},
    {"--oe_scan_frequency", &Config::oe_scan_frequency},
    {"--proxy_password", &Config::proxy_password},
    {"--config_file", &Config::config_file, {}, "-c"},
    {"--config_dir", &Config::config_dir, {}, "-D"},
    {"--add_scoring_summary", &Config::add_scoring_summary},
    {"--enable_fingerprint_cache", &Config::enable_fingerprint_cache},
    {"--enable_spf", &Config::enable_spf},
    {"--extended_rules", &Config::extended_rules},
    {"--extended_rules2", &Config::extended_rules2},
    {"--oe_process_timer", &Config::oe_process_timer},
    {"--oe_spam", &Config::oe_spam},
    {"--protocol", &Config::protocol},
    {"--rbl_multi_hit", &Config::rbl_multi_hit},
    {"--restrict_to_me", &Config::restrict_to_me},
    {"--retrieve_incr_only", &Config::retrieve_incr_only},
    {"--spam_flag", &Config::spam_flag},
    {"--spam_subject", &Config::spam_subject, 0},
    {"--tmf", &Config::tmf},
    {"--use_internal_rpc", &Config::use_internal_rpc},
    {"--use_previous_from", &Config::use_previous_from},
    {"--use_secure_https", &Config::use_secure_https, 0},
};

// These go on as the file has them; without a line the engine's own default holds.
constexpr const char* kWrittenLists[] = {"dnsbl_list", "lbl_list", "blocked_domain_list",
                                         "approved_domain_list", "ignored_domain_list"};
constexpr const char* kWrittenOptions[] = {"dnsbl_threshold", "dnsbl_timeout", "content_type",
                                           "custom_rules_list"};
constexpr const char* kWrittenSwitches[] = {"enable_spf",
                                            "enable_dkim",
                                            "enable_stat_file",
                                            "enable_stat_file_upload_thread",
                                            "enable_kalto",
                                            "enable_pseudodomain",
                                            "enable_phrase_engine",
                                            "enable_phrase_cache",
                                            "enable_phrase_msg_detect"};

// The file's name of an option, which wins, and the engine's.
constexpr std::pair<const char*, const char*> kRenamedSwitches[] = {{"rbl_multi_hit", "rbl_multihit"},
                                                                    {"dnsbl_multi_hit", "dnsbl_multihit"}};

// Where a file has no line for them, rule files could make these tell others of mail.
constexpr std::pair<const char*, const char*> kUnsaid[] = {
    {"rbl_list", ""},     {"dnsbl_list", ""},       {"lbl_list", "default"},
    {"spf_list", ""},     {"enable_all_spf", "no"}, {"enable_realtime_spf", "no"},
    {"enable_dkim", "no"}};

std::string written(const OptionStore& options, const std::string& name,
                    std::string_view otherwise = "auto") {
  return options.get_string("--" + name, 0, otherwise);
}

// The engine takes whole words only.
std::string wholeWord(std::string_view value) {
  const auto choice = yesOrNo(value);
  return choice ? (*choice ? "yes" : "no") : "auto";
}

std::string asText(const std::string& value) { return value; }
std::string asText(int32_t value) { return intToString(value); }
std::string asText(bool value) { return value ? "yes" : "no"; }
std::string asListed(const std::string& value) { return value; }
std::string asListed(int32_t value) { return intToString(value); }

}  // namespace

void DesktopConfig::apply_options(std::span<const std::string> arguments) {
  OptionStore options;
  options.parse(arguments);
  applyOptions<DesktopConfig>(options, kEngineOptions, *this);
  applyOptions<DesktopConfig>(options, kOwnOptions, *this);
  toLower(protocol);
  if (options.has("--livefeed")) livefeed = written(options, "livefeed", "no");
  oe_process_timer = std::max(oe_process_timer, 1);
  if (!options.has("--oe_spam")) oe_spam = spam_subject;
  // A slip of the pen must not keep the daemon from its work: clients learn the port anyway.
  if (qxserve_port < 1 || qxserve_port > 65'535) qxserve_port = DesktopConfig().qxserve_port;

  writtenOptions.clear();
  for (const char* name : kWrittenLists) {
    // An empty list is the user's word that there is none.
    const bool isThere = options.has(std::string("--") + name);
    writtenOptions.push_back({name, written(options, name, isThere ? "" : "auto")});
  }
  for (const char* name : kWrittenOptions) writtenOptions.push_back({name, written(options, name)});
  for (const char* name : kWrittenSwitches)
    writtenOptions.push_back({name, wholeWord(written(options, name))});
  derivedOptions.clear();
  for (const auto& [inFile, name] : kRenamedSwitches)
    derivedOptions.push_back({name, wholeWord(written(options, inFile, written(options, name)))});
  derivedOptions.push_back(
      {"dnsbl_max_domains", written(options, "dnsbl_max_ips", written(options, "dnsbl_max_domains"))});
  // The engine has to answer before the proxy gives up, for then spam passes.
  const int32_t milliseconds = std::clamp(scoring_timeout, 0, 86'400) * 800;
  derivedOptions.push_back({"max_scoring_time", written(options, "max_scoring_time", asText(milliseconds))});
  const auto unsaid = [&](const char* name) { return !options.has(std::string("--") + name); };
  for (const auto& [name, value] : kUnsaid)
    if (unsaid(name)) derivedOptions.push_back({name, value});
  if (unsaid("livefeed")) derivedOptions.push_back({"livefeed", livefeed});
}

std::vector<DesktopConfig::EngineOption> DesktopConfig::engineOptions() const {
  std::vector<EngineOption> options;
  for (const Row& row : kEngineOptions) {
    const auto valueOf = [this](auto member) { return asText(this->*member); };
    options.push_back({std::string(row.name.substr(2)), std::visit(valueOf, row.field)});
  }
  options.push_back({"sntimeout", asText(sntimeout)});
  options.insert(options.end(), writtenOptions.begin(), writtenOptions.end());
  options.insert(options.end(), derivedOptions.begin(), derivedOptions.end());
  return options;
}

std::string DesktopConfig::listed(std::string_view key) const {
  for (const auto table : {std::span<const Row>(kEngineOptions), std::span<const Row>(kOwnOptions)}) {
    for (const Row& row : table) {
      if (row.name.substr(2) != key) continue;
      return std::visit([this](auto member) { return asListed(this->*member); }, row.field);
    }
  }
  return {};
}

}  // namespace Quellex
