#include "engine/options/catalogue.h"

#include <algorithm>
#include <unordered_map>

#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "engine/options/derived_lists.h"
#include "platform/file.h"

namespace Quellex {
namespace {

// ---- What follows from an option

void settleNetcheck(Applying& a) {
  auto& server = a.settings.server;
  toLower(server.netcheck);
  trimWhitespace(server.netcheck);
  if (!a.now) return;
  if (const auto choice = yesOrNo(server.netcheck)) server.networkChecks = *choice;
}

// "no" and any other word without a dot is no domain to ask.
void settleLiveFeed(Applying& a) {
  std::string& domain = a.settings.blockLists.livefeed;
  if (domain.empty()) return;
  domain = a.site.liveFeedFor(domain);
  if (domain.empty()) domain = "no";
}

// These are also compared with words such as "default" and "no".
void settleWords(Applying& a) {
  for (std::string* text :
       {&a.settings.blockLists.lbl_list, &a.settings.dns.orvel_override, &a.settings.dns.enable_direct_dns})
    toLower(*text);
}

void settleRuleServerHost(Applying& a) {
  auto& server = a.settings.server;
  const bool internal = server.use_internal_rpc && !a.site.internalRuleServer.empty();
  const std::string& ofSite = internal ? a.site.internalRuleServer : a.site.ruleServer;
  server.hostInUse = server.snhost.empty() ? ofSite : server.snhost;
}

void settleRuleUpdate(Applying& a) {
  int32_t& seconds = a.settings.server.ruleupdate;
  if (seconds > 0) seconds = std::max(seconds, 60);
}

// An installation keeps its id: the default of this option is empty and would erase it.
void settleProductId(Applying& a) {
  std::string& id = a.settings.server.productid;
  if (id.empty()) id = a.before.server.productid;
}

void settleRules(Applying& a) {
  a.settings.learning.enable_rule_training =
      a.settings.rules.enable_rules && a.settings.learning.full_training_weight;
}

// A reload takes the options by name, so enable_rules has seen the former value.
void settleFullTrainingWeight(Applying& a) {
  if (a.settings.learning.full_training_weight != a.before.learning.full_training_weight) settleRules(a);
}

void settleRuleWeights(Applying& a) {
  auto& rules = a.settings.rules;
  if (!rules.rule_weights.empty()) rules.ruleWeights = buildRuleWeights(rules.rule_weights);
}

// 0 would be the library's own limit, with which one expression can take an hour.
void settleMatchLimit(Applying& a) {
  constexpr int32_t kMost = 100'000;
  int32_t& limit = a.settings.rules.pcre_match_limit;
  if (limit == 0 || limit > kMost) limit = kMost;
}

void settleCompilerVersion(Applying& a) {
  const std::string& version = a.settings.rules.spamcompiler_version;
  if (!version.starts_with("5.2") && version != "auto") a.settings.kits.phraseEngine = false;
}

// Makes the table of statistics anew only when the compiler is switched on, not at every pass over the
// options.
void settleCompilerV5(Applying& a) {
  const bool switchedOn = a.settings.rules.enable_spamcompiler_v5 && !a.before.rules.enable_spamcompiler_v5;
  if (switchedOn && a.initialised) a.refresh(Service::newMessageStatistics);
}

void settleBayesianKnobs(Applying& a) {
  auto& learning = a.settings.learning;
  learning.bayesianKnobs = splitString(learning.dbg_bayesian_knobs, ":");
}

void settleSpamThreshold(Applying& a) {
  int32_t& threshold = a.settings.analysis.spam_threshold;
  threshold = std::min(threshold, 100);
}

void settleHamThreshold(Applying& a) {
  int32_t& threshold = a.settings.analysis.ham_threshold;
  threshold = std::max(threshold, 0);
}

void settleHomeCountries(Applying& a) {
  auto& analysis = a.settings.analysis;
  analysis.homeCountries = buildHomeCountryList(analysis.home_country_list);
}

void settleHomeLanguages(Applying& a) {
  auto& analysis = a.settings.analysis;
  analysis.homeLanguages = buildHomeLanguageList(analysis.home_language_list, a.log);
}

void settleBlockedCharsets(Applying& a) {
  auto& analysis = a.settings.analysis;
  analysis.blockedCharsets = buildBlockedCharsets(analysis.blocked_charset_list, a.log);
}

void settlePhraseEngine(Applying& a) {
  auto& kits = a.settings.kits;
  toLower(kits.enable_phrase_engine);
  if (kits.enable_phrase_engine == "no") kits.phraseEngine = false;
}

void settleIgnoredTokens(Applying& a) {
  auto& statistics = a.settings.statistics;
  const auto& items = statistics.ignored_stat_file_tokens.items;
  statistics.rawTokens = std::find(items.begin(), items.end(), "raw") != items.end();
  if (statistics.rawTokens != a.before.statistics.rawTokens && a.initialised)
    a.refresh(Service::newMessageStatistics);
}

void settleLogFile(Applying& a) { a.log.setTarget(a.settings.folders.confdir, a.settings.log.dbg_logfile); }

void settleFolders(Applying& a) {
  auto& folders = a.settings.folders;
  while (folders.confdir.size() > 1 && folders.confdir.back() == pathSeparator()) folders.confdir.pop_back();
  if (folders.confdir.empty()) folders.confdir = ".";
  folders.temporary = folders.confdir;
  if (folders.tmpdir.empty()) return;
  // Rules are read from there: who can write to it decides what is spam.
  platform::createFolders(folders.tmpdir);
  if (const auto own = platform::ownFolder(folders.tmpdir)) {
    folders.temporary = *own;
  } else if (folders.tmpdir != a.before.folders.tmpdir || folders.temporary != a.before.folders.temporary) {
    a.log.alarm("The temporary folder " + folders.tmpdir +
                " is not used: it must be yours, and nobody else may write to it, not even its group.");
  }
}

std::string engineRepository(const SiteSettings& site) {
  return "http://" + site.updateHost + "/quellexsdk/updates";
}

std::string statisticsUrl(const SiteSettings& site) {
  return "http://" + site.statisticsHost + "/cgi-bin/tolvan.cgi";
}

// ---- When an automatic value takes the place of the user's own
//
// Where he has none the rule server decides, but for what these say of the default.

using Own = Option::Own;

// For options that say where the engine writes, deletes, reads and logs in, and whom it asks for names.
bool never(const Own&, std::string_view) { return false; }

// For options that say to whom something goes, and what is kept back.
bool unlessSet(const Own& own, std::string_view) { return !own.ofUser; }
bool unlessListed(const Own& own, std::string_view) { return !own.ofUser || own.value.empty(); }

// For options that say what of mail leaves the machine: never more than the user allows.
bool toSwitchOff(const Own& own, std::string_view automatic) {
  return !own.ofUser || equalNoCase(own.value, "yes") || equalNoCase(automatic, "no");
}
bool toNo(const Own& own, std::string_view automatic) { return !own.ofUser || equalNoCase(automatic, "no"); }
bool toEmpty(const Own& own, std::string_view automatic) { return !own.ofUser || automatic.empty(); }
bool toLessen(const Own& own, std::string_view automatic) {
  const int32_t number = leadingInt(automatic);
  return !own.ofUser || (number >= 0 && number <= leadingInt(own.value));
}
bool toNarrow(const Own& own, std::string_view automatic) {
  const auto wide = splitViews(own.value, ":"), narrow = splitViews(automatic, ":");
  return !own.ofUser ||
         (wide.size() > 1 && narrow.size() > 1 && leadingInt(narrow[0]) >= leadingInt(wide[0]) &&
          leadingInt(narrow[1]) <= leadingInt(wide[1]));
}
// For a check that tells the rule server every sender, so that only the user switches it on.
bool onlyToSwitchOff(const Own& own, std::string_view automatic) {
  return equalNoCase(automatic, "no") || (own.ofUser && equalNoCase(own.value, "yes"));
}

bool onlyToSwitchOn(const Own&, std::string_view automatic) { return equalNoCase(automatic, "yes"); }

// For the size of stores: a smaller one forgets what was learnt.
bool onlyToRaise(const Own& own, std::string_view automatic) {
  return leadingInt(automatic) >= leadingInt(own.value);
}
// For the two scores between which the engine learns nothing by itself: wrong lessons would drown the user's.
bool toWiden(const Own& own, std::string_view automatic) {
  return !own.ofUser || toNarrow({automatic, true}, own.value);
}

// ---- The catalogue

constexpr Limits kNonNegative = {0, 2'147'483'647};
using Reach = Option::Reach;

// clang-format off
#define SLOT(path) .slot = +[](EngineSettings& settings) -> auto& { return settings.path; }
// An option whose member has its name.
#define OPTION(group, member) .name = #member, SLOT(group.member)

constexpr Option kCatalogue[] = {
    // Rule server
    {OPTION(server, netcheck), .byDefault = "no", .atOnce = true, .yields = onlyToSwitchOff, .settle = settleNetcheck},
    {OPTION(server, snhost), .byDefault = "", .yields = unlessSet, .settle = settleRuleServerHost, .refreshes = Service::ruleServerHost},
    {OPTION(server, use_internal_rpc), .reach = Reach::File, .settle = settleRuleServerHost, .refreshes = Service::ruleServerHost},
    {OPTION(server, sntimeout), .byDefault = "5", .fallback = "1", .limits = kNonNegative},
    {OPTION(server, ruleupdate), .byDefault = "7200", .fallback = "3600", .limits = {60, 2'147'483'647}, .settle = settleRuleUpdate},
    {OPTION(server, dbg_ruleupdate), .byDefault = "0", .atConstruction = "-1", .fallback = "3600", .limits = kNonNegative},
    {.name = "use_secure_http", SLOT(server.use_https), .byDefault = "no", .fallback = "yes", .yields = onlyToSwitchOn},
    {OPTION(server, use_https), .byDefault = "no", .fallback = "yes", .yields = onlyToSwitchOn},
    {OPTION(onlyStored, use_shared_http), .reach = Reach::File},
    {OPTION(onlyStored, dbg_simhttp), .reach = Reach::File},
    {OPTION(server, network_readonly), .atConstruction = "yes", .fallback = "no"},
    {OPTION(server, low_speed_limit), .atConstruction = "1000", .fallback = "1", .limits = kNonNegative},
    {OPTION(server, low_speed_time), .atConstruction = "10", .fallback = "1", .limits = kNonNegative},
    {OPTION(server, proxy_host), .byDefault = "", .yields = never},
    {OPTION(server, proxy_userpwd), .byDefault = "", .yields = never},
    {OPTION(server, proxy_authtype), .byDefault = "ntlm,digest,basic", .atConstruction = "", .yields = never},
    {OPTION(server, client_product), .reach = Reach::RunTime},
    {OPTION(server, client_product_version), .reach = Reach::RunTime},
    {OPTION(onlyStored, prodcode), .byDefault = "5", .reach = Reach::RunTime},
    {OPTION(server, productid), .byDefault = "", .yields = never, .settle = settleProductId},

    // Rule files, rule compilers and their caches
    {OPTION(rules, enable_rules), .byDefault = "yes", .fallback = "yes", .settle = settleRules},
    {OPTION(rules, use_fraud_rules_only), .byDefault = "no", .fallback = "no"},
    {.name = "use_cache", SLOT(rules.extended_rules), .fallback = "no"},
    {OPTION(rules, extended_rules), .byDefault = "no", .fallback = "no"},
    {OPTION(rules, extended_rules2), .byDefault = "no", .fallback = "no"},
    {OPTION(rules, rule_weights), .byDefault = "", .atConstruction = ",", .settle = settleRuleWeights},
    {OPTION(rules, track_rule_performance), .byDefault = "no"},
    {OPTION(rules, num_rule_copies), .byDefault = "2"},
    {OPTION(rules, custom_rules_list), .byDefault = "", .yields = never},
    {OPTION(rules, pcre_match_limit), .byDefault = "1500", .fallback = "1", .limits = kNonNegative, .settle = settleMatchLimit},
    {OPTION(rules, retrieverules_list), .byDefault = "", .yields = unlessListed},
    {OPTION(rules, retrieverules_method), .byDefault = "2", .limits = kNonNegative},
    {OPTION(rules, retrieve_incr_only), .byDefault = "no"},
    {OPTION(rules, max_incr_size), .byDefault = "100000", .fallback = "0", .limits = kNonNegative},
    {OPTION(rules, enable_filecleanup_on_retrieve), .byDefault = "yes"},
    {OPTION(rules, enable_filemerge_on_reload), .byDefault = "yes"},
    {OPTION(rules, enable_disk_mode), .byDefault = "yes", .atConstruction = "no"},
    {OPTION(rules, enable_winsock_error_code), .byDefault = "no"},
    {OPTION(rules, enable_spamcompiler), .byDefault = "yes", .fallback = "yes"},
    {OPTION(rules, spamcompiler_version), .byDefault = "auto", .settle = settleCompilerVersion},
    {OPTION(rules, enable_spamprecompiler), .byDefault = "no", .fallback = "yes"},
    {OPTION(rules, enable_spamcompiler_v5), .byDefault = "yes", .fallback = "yes", .settle = settleCompilerV5},
    {OPTION(rules, enable_spamcompiler_cache), .byDefault = "yes"},
    {OPTION(rules, spamcompiler_cache_list), .byDefault = ""},
    {OPTION(rules, dbg_spamcompiler_skipped), .atConstruction = "no", .fallback = "yes"},
    {OPTION(onlyStored, dbg_straight_to_cdb), .atConstruction = "no", .fallback = "yes"},
    {OPTION(rules, dbg_simpcre), .atConstruction = "no"},
    {OPTION(rules, enable_fingerprint_cache), .byDefault = "no"},
    {OPTION(rules, enable_domain_cache), .byDefault = "no"},
    {OPTION(rules, enable_url_cache), .byDefault = "yes"},
    {OPTION(onlyStored, enable_word_cache), .atConstruction = "no", .fallback = "yes"},
    {OPTION(rules, enable_legitrepute_cache), .byDefault = "no"},
    {OPTION(rules, enable_newslettercheck_cache), .byDefault = "no"},
    {OPTION(onlyStored, enable_mmap), .byDefault = "no"},

    // Background thread and the engine's own updates
    {OPTION(updates, delay_bg_thread), .byDefault = "no", .atConstruction = "yes"},
    {OPTION(updates, enable_auto_update_data_thread), .byDefault = "yes", .fallback = "yes"},
    {OPTION(updates, enable_auto_update_engine_thread), .byDefault = "no", .fallback = "yes", .yields = toSwitchOff},
    {OPTION(updates, engine_update_interval), .byDefault = "86400"},
    {OPTION(updates, sdk_engine_repository), .bySite = engineRepository, .yields = unlessSet},

    // DNS block lists, address lists, message block list
    {OPTION(blockLists, livefeed), .bySite = [](const SiteSettings& site) { return site.liveFeed; }, .yields = toNo, .settle = settleLiveFeed},
    {OPTION(blockLists, lbl_list), .byDefault = "default", .yields = toEmpty, .settle = settleWords},
    {OPTION(blockLists, lbl_skip_list), .byDefault = "", .yields = unlessListed},
    {OPTION(blockLists, lbl8server_ip), .byDefault = "auto", .yields = never},
    {OPTION(blockLists, enable_rbl_check), .byDefault = "yes", .reach = Reach::RunTime, .yields = toSwitchOff},
    {OPTION(blockLists, rbl_list), .byDefault = "", .yields = toEmpty},
    {OPTION(blockLists, rbl_threshold), .byDefault = "1:99", .limits = {0, 100}, .yields = toNarrow},
    {OPTION(blockLists, rbl_multihit), .byDefault = "no"},
    {OPTION(blockLists, rbl_timeout), .byDefault = "1", .amount = true},
    {OPTION(blockLists, rbl_max_ips), .byDefault = "1", .atConstruction = "4", .amount = true, .yields = toLessen},
    {OPTION(blockLists, enable_dnsbl_check), .byDefault = "yes", .reach = Reach::RunTime, .yields = toSwitchOff},
    {OPTION(blockLists, dnsbl_list), .byDefault = "", .yields = toEmpty},
    {OPTION(blockLists, dnsbl_threshold), .byDefault = "1:99", .limits = {0, 100}, .yields = toNarrow},
    {OPTION(blockLists, dnsbl_multihit), .byDefault = "no"},
    {OPTION(blockLists, dnsbl_timeout), .byDefault = "1", .amount = true},
    {OPTION(blockLists, dnsbl_max_domains), .byDefault = "4", .amount = true, .yields = toLessen},
    {OPTION(blockLists, blocked_ip_list), .byDefault = ""},
    {OPTION(blockLists, approved_ip_list), .byDefault = "", .yields = unlessListed},
    {OPTION(blockLists, ignored_ip_list), .byDefault = "", .yields = unlessListed},
    {OPTION(blockLists, blocked_domain_list), .byDefault = ""},
    {OPTION(blockLists, approved_domain_list), .byDefault = "", .yields = unlessListed},
    {OPTION(blockLists, ignored_domain_list), .byDefault = "", .yields = unlessListed},
    {OPTION(blockLists, msgbl_digest_func), .byDefault = "((filter_subject;filter_body)|md5)", .atConstruction = ""},
    {OPTION(blockLists, msgbl_digest_mask), .byDefault = "2147483647"},
    {OPTION(blockLists, force_msgbl), .byDefault = "no", .yields = toSwitchOff},
    {OPTION(blockLists, sbl_mode), .byDefault = "0", .atConstruction = "1", .yields = toLessen},

    // Greylisting
    {OPTION(greylisting, enable_greylisting), .byDefault = "yes"},
    {OPTION(greylisting, greylisting_initial_delay), .byDefault = "3600"},
    {OPTION(greylisting, greylisting_fail_lifetime), .byDefault = "14400"},
    {OPTION(greylisting, greylisting_pass_lifetime), .byDefault = "3110400"},
    {OPTION(greylisting, greylisting_max_entries), .byDefault = "100000"},

    // Unknown domains
    {OPTION(unknownDomains, enable_unknowndomain_check), .byDefault = "no"},
    {OPTION(unknownDomains, unknowndomain_offset), .byDefault = "30", .atConstruction = "20"},
    {OPTION(unknownDomains, unknowndomain_delay), .byDefault = "1800"},
    {OPTION(unknownDomains, unknowndomain_lifetime), .byDefault = "3456000"},

    // DNS client
    {OPTION(dns, enable_dnscache), .byDefault = "yes"},
    {OPTION(dns, dnscache_query_table_size), .byDefault = "1024", .amount = true, .most = 65'536},
    {OPTION(dns, dnscache_max_entries), .byDefault = "100000", .amount = true, .most = 1'000'000},
    {OPTION(dns, dnscache_nsock), .byDefault = "128", .atConstruction = "1024", .amount = true},
    {OPTION(dns, dnscache_bsc_size), .byDefault = "1024", .atConstruction = "0", .amount = true},
    {OPTION(dns, dnscache_bsc_updtime), .byDefault = "1", .amount = true},
    {OPTION(onlyStored, dnscache_expiration_max_time), .byDefault = "0", .amount = true},
    {OPTION(onlyStored, dnscache_expiration_timeout), .byDefault = "0", .amount = true},
    {OPTION(dns, dnscache_enable_filecache), .byDefault = "yes"},
    {OPTION(dns, dnscache_nxdomain_ttl), .byDefault = "300", .amount = true},
    {OPTION(dns, dnscache_min_ttl), .byDefault = "0", .amount = true},
    {OPTION(dns, livefeed_min_ttl), .byDefault = "0", .amount = true},
    {OPTION(dns, dnscache_min_cache_delay), .byDefault = "5", .amount = true},
    {OPTION(dns, dnscache_close_fast), .byDefault = "1", .atConstruction = "0", .amount = true},
    {OPTION(onlyStored, dnscache_prefer_orvel), .byDefault = "yes"},
    {OPTION(dns, enable_direct_dns), .byDefault = "auto", .settle = settleWords},
    {OPTION(dns, orvel_override), .byDefault = "auto", .yields = toSwitchOff, .settle = settleWords},
    {OPTION(dns, dnscache_dns_server), .byDefault = "", .yields = never},
    {OPTION(dns, dns_server_check_interval), .byDefault = "60", .amount = true},
    {OPTION(onlyStored, dns_server_check_interval_max), .byDefault = "14400", .amount = true},
    {OPTION(dns, dns_server_retries), .byDefault = "0", .atConstruction = "1", .amount = true},
    {OPTION(onlyStored, dns_server_algo), .byDefault = "2", .atConstruction = "1"},
    {OPTION(onlyStored, dns_server_timing_samples), .byDefault = "50", .amount = true},
    {OPTION(onlyStored, dns_server_group_percent), .byDefault = "20", .amount = true},

    // Sender authentication, lists of users and senders
    {OPTION(sender, enable_spf), .byDefault = "yes", .yields = toSwitchOff},
    {OPTION(sender, enable_all_spf), .byDefault = "no", .yields = toSwitchOff},
    {OPTION(sender, enable_realtime_spf), .byDefault = "no", .yields = toSwitchOff},
    {OPTION(onlyStored, require_spf_for_approved_sender), .atConstruction = "no"},
    {OPTION(sender, spf_list), .byDefault = "", .yields = toEmpty},
    {.name = "spf_pass_weight", SLOT(sender.spfWeights.pass), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_fail_weight", SLOT(sender.spfWeights.fail), .byDefault = "10", .limits = kNonNegative},
    {.name = "spf_softfail_weight", SLOT(sender.spfWeights.softfail), .byDefault = "5", .limits = kNonNegative},
    {.name = "spf_neutral_weight", SLOT(sender.spfWeights.neutral), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_none_weight", SLOT(sender.spfWeights.none), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_temperror_weight", SLOT(sender.spfWeights.temperror), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_permerror_weight", SLOT(sender.spfWeights.permerror), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_helo_pass_weight", SLOT(sender.spfHeloWeights.pass), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_helo_fail_weight", SLOT(sender.spfHeloWeights.fail), .byDefault = "10", .limits = kNonNegative},
    {.name = "spf_helo_softfail_weight", SLOT(sender.spfHeloWeights.softfail), .byDefault = "5", .limits = kNonNegative},
    {.name = "spf_helo_neutral_weight", SLOT(sender.spfHeloWeights.neutral), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_helo_none_weight", SLOT(sender.spfHeloWeights.none), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_helo_temperror_weight", SLOT(sender.spfHeloWeights.temperror), .byDefault = "0", .limits = kNonNegative},
    {.name = "spf_helo_permerror_weight", SLOT(sender.spfHeloWeights.permerror), .byDefault = "0", .limits = kNonNegative},
    {OPTION(onlyStored, spf_max_entries), .byDefault = "50000", .limits = kNonNegative},
    {OPTION(sender, spf_recursion_depth), .byDefault = "20", .limits = kNonNegative, .most = 100},
    {OPTION(sender, enable_dkim), .byDefault = "no", .fallback = "yes", .yields = toSwitchOff},
    {OPTION(sender, dkim_fixed_time), .byDefault = ""},
    {OPTION(sender, dkim_public_keys), .byDefault = "", .yields = never},
    {OPTION(sender, spoofed_sender_list), .byDefault = ""},
    {OPTION(sender, enable_livefeed_sender_repute), .byDefault = "yes", .yields = toSwitchOff},
    {OPTION(sender, restrict_to_me), .byDefault = "no", .fallback = "no"},
    {OPTION(sender, restrict_to_me_factor), .byDefault = "5", .fileLimits = {-10'000, 10'000}},
    {OPTION(sender, email_alert_address), .byDefault = "", .atOnce = true, .yields = unlessSet},
    {OPTION(sender, nonexistent_user_list), .byDefault = ""},
    {OPTION(sender, spambait_user_list), .byDefault = ""},
    {OPTION(onlyStored, approved_url_list)},
    {OPTION(onlyStored, approved_word_list)},
    {OPTION(onlyStored, blocked_url_list)},
    {OPTION(onlyStored, blocked_word_list)},
    {OPTION(onlyStored, ignored_url_list)},
    {OPTION(onlyStored, ignored_word_list)},

    // Learning and score offsets.
    {OPTION(learning, enable_rule_training), .byDefault = "no", .atConstruction = "yes", .fallback = "yes"},
    {OPTION(learning, enable_word_training), .byDefault = "no", .fallback = "yes"},
    {OPTION(learning, full_training_weight), .byDefault = "no", .fallback = "yes", .settle = settleFullTrainingWeight},
    {OPTION(learning, enable_training_updates), .byDefault = "yes"},
    {OPTION(learning, enable_country_training), .byDefault = "yes", .atConstruction = "no"},
    {OPTION(learning, auto_training_threshold), .byDefault = "", .atConstruction = "101:-1", .limits = {-1000, 1000}, .yields = toWiden},
    {OPTION(learning, training_write_buffer), .byDefault = "1000", .fallback = "1", .amount = true},
    {OPTION(learning, min_training), .byDefault = "100", .amount = true},
    {OPTION(learning, max_word_entries), .byDefault = "50000", .most = 10'000'000, .yields = onlyToRaise},
    {OPTION(learning, bayesian_ignore_easyheaders), .byDefault = "no"},
    {OPTION(learning, dbg_bayesian_knobs), .settle = settleBayesianKnobs},
    {OPTION(learning, use_score_offsets), .byDefault = "no", .fallback = "no"},
    {OPTION(learning, max_score_offsets), .byDefault = "200000", .fallback = "200000", .limits = {100, 2'147'483'647}, .most = 10'000'000, .yields = onlyToRaise},
    {OPTION(learning, use_score_history), .byDefault = "no", .fallback = "no"},
    // Written by the engine after each training, read by the programs.
    {.name = "ruletraining_totalham", .byDefault = "0", .reach = Reach::Table},
    {.name = "ruletraining_totalspam", .byDefault = "0", .reach = Reach::Table},
    {.name = "wordtraining_totalham", .byDefault = "0", .reach = Reach::Table},
    {.name = "wordtraining_totalspam", .byDefault = "0", .reach = Reach::Table},

    // Automatic ignoring of sending networks
    {OPTION(autoIgnore, enable_autoignore), .byDefault = "no"},
    {OPTION(autoIgnore, autoignore_interval), .byDefault = "86400"},
    {OPTION(autoIgnore, autoignore_max_entries), .byDefault = "10000", .amount = true, .most = 100'000},
    {OPTION(autoIgnore, autoignore_min_required), .byDefault = "500", .amount = true, .most = 10'000},
    {OPTION(autoIgnore, autoignore_ttl), .byDefault = "604800"},

    // Analysis of one message
    {OPTION(analysis, spam_threshold), .byDefault = "90", .limits = kNonNegative, .settle = settleSpamThreshold},
    {OPTION(analysis, ham_threshold), .byDefault = "0", .limits = kNonNegative, .settle = settleHamThreshold},
    {OPTION(analysis, ham_threshold_offset_1), .byDefault = "-41", .limits = {-1000, 1000}},
    {OPTION(analysis, ham_threshold_offset_2), .byDefault = "-21", .limits = {-1000, 1000}},
    {OPTION(onlyStored, ham_threshold_offset_3), .byDefault = "0", .limits = {-1000, 1000}},
    {OPTION(analysis, netcheck_threshold), .byDefault = "", .atConstruction = "1:99", .limits = {0, 100}, .yields = toNarrow},
    {OPTION(analysis, max_content_score), .byDefault = "100"},
    {OPTION(analysis, target_throughput), .byDefault = "0", .fallback = "0", .limits = kNonNegative},
    {OPTION(analysis, max_scoring_time), .byDefault = "0", .fallback = "0", .limits = kNonNegative},
    {OPTION(onlyStored, spam_timeout), .atConstruction = "5", .reach = Reach::File},
    {OPTION(analysis, message_scansize), .byDefault = "20000", .fileLimits = {0, 100'000'000}, .amount = true},
    {OPTION(analysis, message_readsize), .byDefault = "20000", .fileLimits = {0, 100'000'000}, .amount = true},
    {OPTION(onlyStored, dbg_body_chunks), .atConstruction = "1", .reach = Reach::File},
    {OPTION(analysis, dbg_engine_disable), .reach = Reach::File},
    {OPTION(analysis, use_both_mimesections), .byDefault = "yes", .fallback = "no"},
    {OPTION(analysis, scan_attachments), .byDefault = "no", .fallback = "no"},
    {OPTION(onlyStored, convert_unicode), .byDefault = "yes"},
    {OPTION(analysis, max_phish_count), .byDefault = "2", .limits = kNonNegative},
    {OPTION(analysis, enable_pinkcap), .byDefault = "yes"},
    {OPTION(analysis, home_country_list), .byDefault = "", .settle = settleHomeCountries},
    {OPTION(analysis, home_language_list), .byDefault = "", .atOnce = true, .settle = settleHomeLanguages},
    {OPTION(analysis, block_non_home_languages), .byDefault = "no"},
    {OPTION(onlyStored, lang_threshold), .byDefault = "50"},
    {OPTION(analysis, blocked_country_list), .byDefault = ""},
    {OPTION(analysis, blocked_charset_list), .byDefault = "", .settle = settleBlockedCharsets},
    {OPTION(analysis, blocked_code_pages), .byDefault = "", .atOnce = true},
    {OPTION(analysis, approved_code_pages), .byDefault = "", .atOnce = true},
    {OPTION(onlyStored, enable_msf), .byDefault = "no"},
    {OPTION(onlyStored, msf_max_entries), .byDefault = "5000", .limits = kNonNegative},
    {OPTION(onlyStored, msf_match_threshold), .byDefault = "65", .limits = kNonNegative},
    {OPTION(onlyStored, msf_bulk_threshold), .byDefault = "5", .limits = kNonNegative},
    {OPTION(onlyStored, msf_cleanup_threshold), .byDefault = "5", .limits = kNonNegative},

    // Phrase engine and text kits
    {OPTION(kits, enable_phrase_engine), .byDefault = "auto", .settle = settlePhraseEngine},
    {OPTION(kits, enable_phrase_cache), .byDefault = "yes"},
    {OPTION(kits, enable_phrase_msg_detect), .byDefault = "yes", .reach = Reach::RunTime},
    {OPTION(kits, enable_pseudodomain), .byDefault = "yes"},
    {OPTION(kits, content_type), .byDefault = "auto"},
    {OPTION(kits, enable_kalto), .byDefault = "no", .fallback = "yes"},
    {OPTION(kits, zendo_records_count), .byDefault = "0", .amount = true, .most = 1'000'000},
    {OPTION(kits, zendo_scanner_count), .byDefault = "10", .amount = true, .most = 1'000},
    {OPTION(kits, zendo_skip_ordinary), .byDefault = "1", .yields = onlyToRaise},
    {OPTION(kits, zendo_quality_threshold), .byDefault = "5"},
    {OPTION(kits, zendo_ham_threshold), .byDefault = "2"},
    {OPTION(kits, zendo_spam_threshold), .byDefault = "98"},

    // Statistics files, uploads and the guard of the class interface
    {OPTION(statistics, enable_stat_file), .byDefault = "yes", .fallback = "yes", .yields = toSwitchOff},
    {OPTION(statistics, enable_status_upload), .atConstruction = "yes", .fallback = "yes"},
    {OPTION(statistics, enable_stat_file_upload_thread), .byDefault = "yes", .fallback = "yes", .yields = toSwitchOff},
    {OPTION(statistics, enable_assert_file_upload_thread), .byDefault = "yes", .fallback = "yes", .yields = toSwitchOff},
    {OPTION(statistics, stat_file_upload_url), .bySite = statisticsUrl, .yields = never},
    {OPTION(statistics, zendo_stat_interval), .byDefault = "3600"},
    {OPTION(statistics, zendo_assert_stat_interval), .byDefault = "86400"},
    {OPTION(statistics, zendo_stat_purge), .byDefault = "yes"},
    {OPTION(statistics, zendo_max_file_entries), .byDefault = "100", .amount = true},
    {OPTION(statistics, zendo_max_file_entries2), .byDefault = "1000", .amount = true},
    {OPTION(statistics, ignored_stat_file_tokens), .byDefault = "", .atOnce = true, .yields = unlessListed, .settle = settleIgnoredTokens},
    {OPTION(statistics, enable_exception_catching), .byDefault = "yes", .fallback = "no"},
    {OPTION(statistics, enable_test_exceptions), .byDefault = "no", .fallback = "no"},

    // Log, folders and the weights of automatic values
    {OPTION(log, verbose), .byDefault = "no", .fallback = "no"},
    {OPTION(log, dbg_verbose_level), .byDefault = "0", .atOnce = true},
    {OPTION(log, dbg_logfile), .byDefault = "stdout", .atOnce = true, .yields = never, .settle = settleLogFile},
    {OPTION(folders, confdir), .reach = Reach::RunTime, .settle = settleFolders},
    {OPTION(folders, tmpdir), .byDefault = "", .yields = never, .settle = settleFolders},
    {OPTION(folders, offsetdir), .byDefault = "", .yields = never},
    {.name = "auto_config", .byDefault = "highend_server", .reach = Reach::Table},
};
// clang-format on
#undef OPTION
#undef SLOT

// ---- A text becomes the value of its kind

int store(const Option& option, std::string_view text, bool& value, Applying& a) {
  const bool fallback = option.fallback ? std::string_view(option.fallback) == "yes" : value;
  return parseBoolOption(value, option.name, text, fallback, a.log);
}

int store(const Option& option, std::string_view text, int32_t& value, Applying& a) {
  const int32_t fallback = option.fallback ? leadingInt(option.fallback) : value;
  return parseIntOption(value, option.name, text, fallback, option.limits, a.log);
}

int store(const Option&, std::string_view text, Access& value, Applying&) {
  return parseAccessOption(value, text, Access::no);
}

int store(const Option& option, std::string_view text, ScoreWindow& value, Applying& a) {
  const bool mayBeEmpty = option.byDefault && *option.byDefault == '\0';
  if (text.empty() && mayBeEmpty) return QX_OK;
  return parseRangeOption(value, option.name, text, option.limits, a.log);
}

int store(const Option&, std::string_view text, std::string& value, Applying&) {
  value = text;
  return QX_OK;
}

int store(const Option&, std::string_view text, CommaList& value, Applying&) {
  value = {std::string(text), commaItems(text)};
  return QX_OK;
}

}  // namespace

std::string Option::defaultValue(const SiteSettings& site) const {
  return bySite ? bySite(site) : byDefault ? byDefault : "";
}

std::span<const Option> optionCatalogue() { return kCatalogue; }

const Option* findOption(std::string_view name) {
  static const auto byName = [] {
    std::unordered_map<std::string_view, const Option*> index;
    for (const Option& option : kCatalogue) index.emplace(option.name, &option);
    return index;
  }();
  const auto found = byName.find(name);
  return found == byName.end() ? nullptr : found->second;
}

void Applying::refresh(Service service) {
  if (std::find(services.begin(), services.end(), service) == services.end()) services.push_back(service);
}

void settleOption(const Option& option, Applying& applying) {
  if (option.amount) {
    int32_t& amount = std::get<int32_t& (*)(EngineSettings&)>(option.slot)(applying.settings);
    if (amount < 0) amount = leadingInt(option.byDefault);
  }
  if (const auto* integer = std::get_if<int32_t& (*)(EngineSettings&)>(&option.slot)) {
    int32_t& number = (*integer)(applying.settings);
    number = std::min(number, option.most);
  }
  if (option.settle) option.settle(applying);
  if (option.refreshes) applying.refresh(*option.refreshes);
}

int applyOption(const Option& option, std::string_view value, Applying& applying) {
  const int result = std::visit(
      [&](auto slot) {
        if constexpr (std::is_same_v<decltype(slot), std::monostate>) {
          return int{QX_ERR_BAD_ARGUMENT};
        } else {
          return store(option, value, slot(applying.settings), applying);
        }
      },
      option.slot);
  settleOption(option, applying);
  return result;
}

EngineSettings::EngineSettings() : EngineSettings(SiteSettings(), ".") {}

EngineSettings::EngineSettings(const SiteSettings& site, std::string_view configDirectory) {
  folders.confdir = configDirectory;
  QXLog silent;
  const EngineSettings& before = *this;
  Applying applying{before, *this, site, silent, false};
  for (const Option& option : kCatalogue) {
    if (option.atConstruction) {
      applyOption(option, option.atConstruction, applying);
    } else if (option.hasLayers()) {
      applyOption(option, option.defaultValue(site), applying);
    }
  }
  folders.offsetdir = folders.confdir;
}

}  // namespace Quellex
