/*
 * Answers what a setting is worth when the file has no usable line for it. settingIn() looks in
 * the file's map, lets isValueOf() judge the text and otherwise falls back on silentSetting(),
 * which searches the table. isValueOf() has no list of types: it reads a setting's kind from the
 * shape of its value in the table, so a new default can also change which texts are accepted.
 */
#include "apps/common/silent_settings.h"

#include <algorithm>

namespace Quellex {
namespace {

constexpr bool kPassedOn = true;

// The order of rows is free, but a key should stand here once, since the search stops at its first
// row. "yes" or "no" makes a switch, a digit in front a number, or a pair if there is a colon.
// Anything else, such as "auto" or an empty value, admits every text.
constexpr SilentSetting kSettings[] = {
    // Where the engine would go by another value
    {"auto_training_threshold", "1:99", kPassedOn},
    {"dbg_logfile", "", kPassedOn},
    {"dnsbl_max_ips", "12", kPassedOn},  // four domains for each of three lists
    {"dnsbl_timeout", "5", kPassedOn},
    {"enable_rules", "yes", kPassedOn},
    {"enable_word_training", "yes", kPassedOn},
    {"message_readsize", "100000000", kPassedOn},
    {"netcheck_threshold", "1:99", kPassedOn},
    {"rbl_max_ips", "4", kPassedOn},
    {"rbl_timeout", "5", kPassedOn},
    {"ruleupdate", "3600", kPassedOn},
    {"sbl_mode", "auto", kPassedOn},  // the engine raises it while it checks senders
    {"spam_threshold", "100", kPassedOn},
    {"spf_helo_softfail_weight", "10", kPassedOn},
    {"training_write_buffer", "100", kPassedOn},

    // Where rule files could make the engine tell others of mail
    {"dnsbl_list", "", kPassedOn},
    {"enable_all_spf", "no", kPassedOn},
    {"enable_dkim", "no", kPassedOn},
    {"enable_realtime_spf", "no", kPassedOn},
    {"lbl_list", "default", kPassedOn},
    {"netcheck", "no", kPassedOn},
    {"rbl_list", "", kPassedOn},
    {"spf_list", "", kPassedOn},

    // Other options of the engine that the programs show
    {"dbg_verbose_level", "0"},
    {"dnsbl_threshold", "1:99"},
    {"enable_fingerprint_cache", "no"},
    {"enable_spf", "yes"},
    {"enable_stat_file", "yes"},
    {"enable_stat_file_upload_thread", "yes"},
    {"extended_rules", "no"},
    {"extended_rules2", "no"},
    {"full_training_weight", "no"},
    {"max_word_entries", "50000"},
    {"min_training", "100"},
    {"rbl_threshold", "1:99"},
    {"restrict_to_me", "no"},

    // The programs' own
    {"add_scoring_summary", "no"},
    {"enable_upgrade_notification", "yes"},
    {"extrainfo_verbose_level", "0"},
    {"listen_port", "25"},
    {"oe_approve_folder", "Approve"},
    {"oe_block_folder", "Block"},
    {"oe_scan", "yes"},
    {"oe_scan_frequency", "3600"},  // a day: see scanInterval()
    {"protocol", "smtp"},
    {"qxserve_port", "8888"},
    {"rbl_multi_hit", "no"},
    {"scoring_timeout", "5"},
    {"spam_flag", "0"},
    {"spam_flag_threshold", "90"},
    {"spam_reject_threshold", "90"},
    {"spam_subject", "0"},
    {"spam_subject_threshold", "90"},
    {"spam_timeout", "5"},
    {"spam_timeout_value", "5"},
    {"use_internal_rpc", "no"},
    {"use_previous_from", "yes"},
    {"use_proxy_server", "no"},
    {"use_secure_https", "yes"},
};

}  // namespace

std::span<const SilentSetting> silentSettings() { return kSettings; }

// A key without a row and a row with an empty value look the same to the caller. The view points
// into a string literal and stays valid for the whole run.
std::string_view silentSetting(std::string_view key) {
  const auto* row = std::ranges::find(kSettings, key, &SilentSetting::key);
  return row != std::end(kSettings) ? row->value : "";
}

// With "netcheck_threshold" written as "50" there is no second half, so the result is "1:99" and
// not the user's text.
std::string settingIn(const SettingsMap& file, std::string_view key) {
  const auto line = file.find(key);
  return line != file.end() && isValueOf(key, line->second) ? line->second : std::string(silentSetting(key));
}

bool isAutomatic(std::string_view text) {
  // Without a blank, tab or "#" the search gives npos, and substr() then takes the whole text.
  return equalNoCase(text.substr(0, text.find_first_of(" \t#")), "auto");
}

bool isValueOf(std::string_view key, std::string_view text) {
  const std::string_view silent = silentSetting(key);
  // This comes before the tests by kind, as "auto" is neither a number nor a pair.
  if (isAutomatic(text)) return true;
  if (silent == "yes" || silent == "no") return yesOrNo(text).has_value();
  // The test for empty must come first: front() of an empty view is undefined.
  if (silent.empty() || !isDigit(silent.front())) return true;
  if (silent.find(':') == silent.npos) return leadingNumber(text).has_value();
  const auto pair = splitViews(text, ":");
  return pair.size() > 1 && leadingNumber(pair[0]) && leadingNumber(pair[1]);
}

}  // namespace Quellex
