#include "apps/common/engine_settings.h"

#include "engine/base/result.h"
#include "gmock/gmock.h"

namespace Quellex {
namespace {

TEST(EngineSettings, FollowFromTheFile) {
  struct Case {
    // `file` is the text of a whole settings file, `option` a name as the engine knows it. The
    // value "(not passed)" means that the result has no such option.
    std::string file, option, value;
  };
  // Some rows hang together. Of two names for one option the file's own wins, so dnsbl_max_ips = 3
  // beats dnsbl_max_domains = 7. The engine's time limit is 800 for each second of
  // scoring_timeout: 2 gives 1600, and without a usable number the silent 5 gives 4000. The live
  // feed follows netcheck until it has a line of its own. A proxy_host counts only with
  // use_proxy_server on.
  const Case cases[] = {
      {"max_content_score = 10", "max_content_score", "10"},
      {"", "enable_word_training", "yes"},
      {"Blocked_IP_List = 1.1.1.1,\\\n 9.8.7.6", "blocked_ip_list", "1.1.1.1,9.8.7.6"},
      {"dkim_public_keys = My Keys", "dkim_public_keys", "My Keys"},
      {"spam_threshold = 60 # mine", "spam_threshold", "60 # mine"},
      {"spam_threshold =", "spam_threshold", "100"},
      {"spam_threshold = high", "spam_threshold", "100"},
      {"netcheck_threshold = low:99", "netcheck_threshold", "1:99"},
      {"dnsbl_max_domains = ten", "dnsbl_max_domains", "12"},
      {"enable_dkim = maybe", "enable_dkim", "no"},
      {"netcheck_threshold = 5", "netcheck_threshold", "1:99"},
      {"rbl_threshold = auto", "rbl_threshold", "auto"},
      {"rbl_threshold = 5", "rbl_threshold", "auto"},
      {"spam_threshold = AUTO", "spam_threshold", "auto"},
      {"auto_training_threshold = Auto # mine", "auto_training_threshold", "auto"},
      {"rule_weights =", "rule_weights", ","},
      {"snhost = rules.quellex.invalid", "snhost", "auto"},
      {"snhost = rules.example", "snhost", "rules.example"},
      {"", "enable_spf", "(not passed)"},
      {"", "lbl_list", "default"},
      {"lbl_list =", "lbl_list", ""},
      {"", "livefeed", "feed.quellex.invalid"},
      {"livefeed =", "livefeed", "no"},
      {"netcheck = no", "livefeed", "no"},
      {"netcheck = Yes # mine", "livefeed", "feed.quellex.invalid"},
      {"netcheck = no\nlivefeed = yes", "livefeed", "yes"},
      {"netcheck = auto", "netcheck", "no"},
      {"netcheck = yes", "netcheck", "yes"},
      {"", "dnsbl_max_domains", "12"},
      {"dnsbl_max_domains = 7", "dnsbl_max_domains", "7"},
      {"dnsbl_max_domains = 7\ndnsbl_max_ips = 3", "dnsbl_max_domains", "3"},
      {"rbl_multihit = no\nrbl_multi_hit = yes", "rbl_multihit", "yes"},
      {"use_https = yes", "use_secure_http", "yes"},
      {"use_cache = yes\nextended_rules = yes", "extended_rules", "no"},
      {"scoring_timeout = 2", "max_scoring_time", "1600"},
      {"scoring_timeout = 2\nmax_scoring_time = 0", "max_scoring_time", "0"},
      {"scoring_timeout = 2\nmax_scoring_time = short", "max_scoring_time", "1600"},
      {"scoring_timeout = auto", "max_scoring_time", "4000"},
      {"scoring_timeout = five", "max_scoring_time", "4000"},
      {"proxy_host = h:1\nproxy_userpwd = ann:08", "proxy_host", ""},
      {"use_proxy_server = yes\nproxy_host = h:1", "proxy_host", "h:1"},
      {"use_proxy_server = yes\nproxy_server = h\nproxy_port = 1\nproxy_userpwd = a:b:08", "proxy_userpwd",
       "a:b:p"},
      {"proxy_password = secret", "proxy_password", "(not passed)"},
  };
  SiteSettings site;
  for (const Case& c : cases) {
    // Continued lines are joined before engineOptions() sees them; it takes values as they come.
    const SettingsMap options = engineOptions(settingsOf(settingsEntries(c.file)), site);
    const auto option = options.find(c.option);
    EXPECT_EQ(option != options.end() ? option->second : "(not passed)", c.value)
        << c.file << ": " << c.option;
  }
}

TEST(EngineSettings, WhatTheEngineRefusesIsPutRightOrCountsAsNoLine) {
  const SettingsMap options = {{"enable_kalto", "Yes  # mine"}, {"enable_mmap", "off"}, {"ruleupdate", "30"}};
  SettingsMap held;
  passOptions(options, [&](const std::string& name, const std::string& value) {
    // Noted before the verdict, so the map ends up with the last text tried for each name.
    held[name] = value;
    return value == "yes" || value == "auto" || value == "3600" ? QX_OK : QX_ERR_INVALID_VALUE;
  });
  // "Yes  # mine" is refused but understood, so a plain "yes" follows. "off" ends at "auto", and
  // 30 gives way to the silent setting 3600.
  EXPECT_EQ(held, (SettingsMap{{"enable_kalto", "yes"}, {"enable_mmap", "auto"}, {"ruleupdate", "3600"}}));
}

}  // namespace
}  // namespace Quellex
