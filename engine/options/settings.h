#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

struct SiteSettings;

// A score window "lo:hi". Empty (holding no score) when low is above high.
struct ScoreWindow {
  int32_t low = 0;
  int32_t high = 0;
  bool holds(int32_t score) const { return low <= score && score <= high; }
  bool operator==(const ScoreWindow&) const = default;
};

// An option whose text is a comma list: the text as given, and its items
// trimmed, in lower case, without the empty ones.
struct CommaList {
  std::string text;
  std::vector<std::string> items;
  bool operator==(const CommaList&) const = default;
};

enum class Access : int32_t { no = 0, readOnly = 1, readWrite = 2 };

// The score weight of each SPF result.
struct SpfWeights {
  int32_t pass = 0;
  int32_t fail = 0;
  int32_t softfail = 0;
  int32_t neutral = 0;
  int32_t none = 0;
  int32_t temperror = 0;
  int32_t permerror = 0;
};

// The effective value of every engine option, and what is made from them.
//
// One published record never changes: take the shared pointer once, at the start
// of a task (one scoring, one reload), and read it without a lock.
//
// A member is named like its option; members in camelCase are made from options.
// Kinds, defaults and limits stand in catalogue.cpp. Sizes and counts are never
// negative here: a negative option text leaves the built-in default.
struct EngineSettings {
  // The values of an engine that has read no file yet.
  EngineSettings();
  EngineSettings(const SiteSettings& site, std::string_view configDirectory);

  // Connection to the rule server, and what it is told about this installation.
  struct Server {
    std::string netcheck;        // lower case, trimmed: "yes", "no", "auto"
    bool networkChecks = false;  // the network checks of scoring are on
    std::string snhost;          // as configured
    std::string hostInUse;       // snhost, or a host of the site; never empty
    int32_t sntimeout = 0;       // seconds
    int32_t ruleupdate = 0;      // seconds between downloads; 0: none
    int32_t dbg_ruleupdate = 0;  // above 0: replaces ruleupdate at every reload
    bool use_https = false;      // also "use_secure_http"
    bool use_internal_rpc = false;
    bool network_readonly = false;
    int32_t low_speed_limit = 0;
    int32_t low_speed_time = 0;
    std::string proxy_host;
    std::string proxy_userpwd;   // user:password in plain form; a secret, never logged
    std::string proxy_authtype;  // comma list of schemes, in order
    std::string client_product;
    std::string client_product_version;
    std::string productid;
  } server;

  // Rule files: which are fetched, how they are compiled and cached.
  struct Rules {
    bool enable_rules = false;
    bool use_fraud_rules_only = false;
    bool extended_rules = false;   // also "use_cache"
    bool extended_rules2 = false;  // the global word history
    std::string rule_weights;
    std::map<int32_t, int32_t> ruleWeights;  // rule id to extra weight
    Access track_rule_performance = Access::no;
    int32_t num_rule_copies = 0;
    std::string custom_rules_list;
    int32_t pcre_match_limit = 0;
    std::string retrieverules_list;  // empty: the built-in list
    int32_t retrieverules_method = 0;
    bool retrieve_incr_only = false;
    int32_t max_incr_size = 0;
    bool enable_filecleanup_on_retrieve = false;
    bool enable_filemerge_on_reload = false;
    bool enable_disk_mode = false;
    bool enable_winsock_error_code = false;
    bool enable_spamcompiler = false;
    std::string spamcompiler_version;
    bool enable_spamprecompiler = false;
    bool enable_spamcompiler_v5 = false;
    bool enable_spamcompiler_cache = false;
    std::string spamcompiler_cache_list;
    bool dbg_spamcompiler_skipped = false;
    bool dbg_simpcre = false;
    bool enable_fingerprint_cache = false;
    bool enable_domain_cache = false;
    bool enable_url_cache = false;
    bool enable_legitrepute_cache = false;
    bool enable_newslettercheck_cache = false;
  } rules;

  // The background thread and the engine's own updates.
  struct Updates {
    bool delay_bg_thread = false;
    bool enable_auto_update_data_thread = false;
    bool enable_auto_update_engine_thread = false;
    int32_t engine_update_interval = 0;  // seconds
    std::string sdk_engine_repository;   // URL
  } updates;

  // DNS block lists, address lists and the message block list.
  struct BlockLists {
    std::string livefeed;  // the provider's list domain; "no" or empty: none
    std::string lbl_list;
    std::string lbl_skip_list;
    std::string lbl8server_ip;
    bool enable_rbl_check = false;
    std::string rbl_list;
    ScoreWindow rbl_threshold;
    bool rbl_multihit = false;
    int32_t rbl_timeout = 0;  // seconds
    int32_t rbl_max_ips = 0;
    bool enable_dnsbl_check = false;
    std::string dnsbl_list;
    ScoreWindow dnsbl_threshold;
    bool dnsbl_multihit = false;
    int32_t dnsbl_timeout = 0;  // seconds
    int32_t dnsbl_max_domains = 0;
    std::string blocked_ip_list;
    std::string approved_ip_list;
    std::string ignored_ip_list;
    std::string blocked_domain_list;
    std::string approved_domain_list;
    std::string ignored_domain_list;
    std::string msgbl_digest_func;
    int32_t msgbl_digest_mask = 0;
    bool force_msgbl = false;
    int32_t sbl_mode = 0;
  } blockLists;

  struct Greylisting {
    bool enable_greylisting = false;
    int32_t greylisting_initial_delay = 0;  // seconds, as the two lifetimes
    int32_t greylisting_fail_lifetime = 0;
    int32_t greylisting_pass_lifetime = 0;
    int32_t greylisting_max_entries = 0;  // negative: no limit
  } greylisting;

  struct UnknownDomains {
    bool enable_unknowndomain_check = false;
    int32_t unknowndomain_offset = 0;    // score
    int32_t unknowndomain_delay = 0;     // seconds
    int32_t unknowndomain_lifetime = 0;  // seconds
  } unknownDomains;

  // The DNS client, its cache and its choice of servers.
  struct Dns {
    bool enable_dnscache = false;
    int32_t dnscache_query_table_size = 0;
    int32_t dnscache_max_entries = 0;
    int32_t dnscache_nsock = 0;
    int32_t dnscache_bsc_size = 0;
    int32_t dnscache_bsc_updtime = 0;
    bool dnscache_enable_filecache = false;
    int32_t dnscache_nxdomain_ttl = 0;
    int32_t dnscache_min_ttl = 0;
    int32_t livefeed_min_ttl = 0;
    int32_t dnscache_min_cache_delay = 0;
    int32_t dnscache_close_fast = 0;
    std::string enable_direct_dns;
    std::string orvel_override;
    std::string dnscache_dns_server;
    int32_t dns_server_check_interval = 0;
    int32_t dns_server_retries = 0;
  } dns;

  // Sender authentication, and the lists of users and senders.
  struct Sender {
    bool enable_spf = false;
    bool enable_all_spf = false;
    bool enable_realtime_spf = false;
    std::string spf_list;
    SpfWeights spfWeights;      // "spf_pass_weight" and so on: for the sender identity
    SpfWeights spfHeloWeights;  // "spf_helo_pass_weight" and so on: for the HELO identity
    int32_t spf_recursion_depth = 0;
    bool enable_dkim = false;
    std::string dkim_fixed_time;
    std::string dkim_public_keys;  // path of the key file
    std::string spoofed_sender_list;
    bool enable_livefeed_sender_repute = false;
    bool restrict_to_me = false;
    int32_t restrict_to_me_factor = 0;
    CommaList email_alert_address;
    CommaList nonexistent_user_list;
    CommaList spambait_user_list;
  } sender;

  // What the engine learns and keeps.
  struct Learning {
    bool enable_rule_training = false;
    bool enable_word_training = false;
    bool full_training_weight = false;
    bool enable_training_updates = false;
    bool enable_country_training = false;
    ScoreWindow auto_training_threshold;
    int32_t training_write_buffer = 0;
    int32_t min_training = 0;
    int32_t max_word_entries = 0;
    bool bayesian_ignore_easyheaders = false;
    std::string dbg_bayesian_knobs;
    std::vector<std::string> bayesianKnobs;
    bool use_score_offsets = false;
    int32_t max_score_offsets = 0;
    bool use_score_history = false;
  } learning;

  // Automatic ignoring of sending networks.
  struct AutoIgnore {
    bool enable_autoignore = false;
    int32_t autoignore_interval = 0;  // seconds
    int32_t autoignore_max_entries = 0;
    int32_t autoignore_min_required = 0;
    int32_t autoignore_ttl = 0;  // seconds
  } autoIgnore;

  // The analysis of one message.
  struct Analysis {
    int32_t spam_threshold = 0;  // at most 100
    int32_t ham_threshold = 0;
    int32_t ham_threshold_offset_1 = 0;
    int32_t ham_threshold_offset_2 = 0;
    ScoreWindow netcheck_threshold;
    int32_t max_content_score = 0;
    int32_t target_throughput = 0;
    int32_t max_scoring_time = 0;
    int32_t message_scansize = 0;  // bytes
    int32_t message_readsize = 0;  // bytes
    bool dbg_engine_disable = false;
    bool use_both_mimesections = false;
    bool scan_attachments = false;
    int32_t max_phish_count = 0;
    bool enable_pinkcap = false;
    std::string home_country_list;
    std::vector<std::string> homeCountries;  // lower case, "us" first; empty when none is set
    std::string home_language_list;
    std::vector<std::string> homeLanguages;  // two-letter codes, "la" last; empty when none is set
    bool block_non_home_languages = false;
    std::string blocked_country_list;
    std::string blocked_charset_list;
    std::map<std::string, int32_t> blockedCharsets;  // lower-case name to weight
    CommaList blocked_code_pages;
    CommaList approved_code_pages;
  } analysis;

  // The phrase engine and the two text kits.
  struct Kits {
    std::string enable_phrase_engine;  // "auto", "yes" or "no"
    bool phraseEngine = true;          // once off it stays off
    bool enable_phrase_cache = false;
    bool enable_phrase_msg_detect = false;
    bool enable_pseudodomain = false;
    std::string content_type;
    bool enable_kalto = false;
    int32_t zendo_records_count = 0;
    int32_t zendo_scanner_count = 0;
    int32_t zendo_skip_ordinary = 0;
    int32_t zendo_quality_threshold = 0;
    int32_t zendo_ham_threshold = 0;
    int32_t zendo_spam_threshold = 0;
  } kits;

  // Statistics files, uploads and the guard of the class interface.
  struct Statistics {
    bool enable_stat_file = false;
    bool enable_status_upload = false;
    bool enable_stat_file_upload_thread = false;
    bool enable_assert_file_upload_thread = false;
    std::string stat_file_upload_url;
    int32_t zendo_stat_interval = 0;         // seconds
    int32_t zendo_assert_stat_interval = 0;  // seconds
    bool zendo_stat_purge = false;
    int32_t zendo_max_file_entries = 0;
    int32_t zendo_max_file_entries2 = 0;
    CommaList ignored_stat_file_tokens;
    bool rawTokens = false;  // "raw" is one of them
    bool enable_exception_catching = false;
    bool enable_test_exceptions = false;
  } statistics;

  struct Log {
    int32_t dbg_verbose_level = 0;
    bool verbose = false;
    std::string dbg_logfile;
  } log;

  struct Folders {
    std::string confdir;    // the configuration directory
    std::string tmpdir;     // as configured
    std::string temporary;  // tmpdir, or the configuration directory
    std::string offsetdir;
  } folders;

  // These can be set and read back, and nothing in the engine goes by them.
  struct OnlyStored {
    bool use_shared_http = false;
    bool dbg_simhttp = false;
    std::string prodcode;
    bool dbg_straight_to_cdb = false;
    bool enable_word_cache = false;
    bool enable_mmap = false;
    int32_t dnscache_expiration_max_time = 0;
    int32_t dnscache_expiration_timeout = 0;
    bool dnscache_prefer_orvel = false;
    int32_t dns_server_check_interval_max = 0;
    int32_t dns_server_algo = 0;
    int32_t dns_server_timing_samples = 0;
    int32_t dns_server_group_percent = 0;
    bool require_spf_for_approved_sender = false;
    int32_t spf_max_entries = 0;
    std::string approved_url_list;
    std::string approved_word_list;
    std::string blocked_url_list;
    std::string blocked_word_list;
    std::string ignored_url_list;
    std::string ignored_word_list;
    int32_t ham_threshold_offset_3 = 0;
    int32_t spam_timeout = 0;
    int32_t dbg_body_chunks = 0;
    bool convert_unicode = false;
    int32_t lang_threshold = 0;
    bool enable_msf = false;
    int32_t msf_max_entries = 0;
    int32_t msf_match_threshold = 0;
    int32_t msf_bulk_threshold = 0;
    int32_t msf_cleanup_threshold = 0;
  } onlyStored;
};

// A service of the engine that must hear of one option's change. All others read the published settings,
// or take them anew in applyDerivedSettings.
enum class Service {
  ruleServerHost,        // setRuleServer(server.hostInUse)
  newMessageStatistics,  // prepareMstat; asked for after initialisation only
};

// What applying options asks of the engine. The engine implements it.
//
// Calls come on the threads that set or reload options, and may come while the engine is
// still being constructed (from OptionKeeper::readOptions). Those of refresh take turns, and so
// do the two that frame a reload; one of each may coincide. The settings passed are published
// already. An implementation may take the locks of its services but must not set options.
class OptionEffects {
 public:
  virtual ~OptionEffects() = default;

  // False until QXEngine::initialize has made the engine ready.
  virtual bool initialised() const = 0;

  // The service takes its settings anew.
  virtual void refresh(Service service, const EngineSettings& settings) = 0;

  // First step of a reload: the address lists of the configuration directory.
  virtual void loadAddressLists() = 0;

  // Last step of a reload: everything derived from the settings as a whole
  // (QXEngine::applyDerivedSettings).
  virtual void applyDerivedSettings(const EngineSettings& settings) = 0;
};

}  // namespace Quellex
