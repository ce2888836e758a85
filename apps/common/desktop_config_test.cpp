#include "apps/common/desktop_config.h"

#include <algorithm>

#include "gtest/gtest.h"

namespace Quellex {
namespace {

// The last one counts.
std::string engineOption(const DesktopConfig& config, const std::string& name) {
  const auto options = config.engineOptions();
  const auto found =
      std::find_if(options.rbegin(), options.rend(), [&](const auto& option) { return option.name == name; });
  return found != options.rend() ? found->value : "(not passed)";
}

TEST(DesktopConfig, PassesOptionsOnInTheEnginesForm) {
  struct Case {
    std::vector<std::string> arguments;
    std::string name, value;
  };
  const Case cases[] = {
      {{""}, "training_write_buffer", "100"},
      {{"", "--training_write_buffer", ""}, "training_write_buffer", "5"},
      {{"", "--training_write_buffer", "12"}, "training_write_buffer", "12"},
      {{""}, "full_training_weight", "no"},
      {{"", "--full_training_weight", "yes"}, "full_training_weight", "yes"},
      {{"", "--enable_rules", "maybe"}, "enable_rules", "yes"},
      {{"", "--netcheck_threshold", ""}, "netcheck_threshold", "1:99"},
      {{"", "--netcheck_threshold", "5:90"}, "netcheck_threshold", "5:90"},
      {{"", "--sntimeout", "60"}, "sntimeout", "5"},
      {{"", "--enable_spf", "yes"}, "enable_spf", "yes"},
      {{""}, "enable_all_spf", "no"},
      {{""}, "dnsbl_list", ""},
      {{"", "--dnsbl_list", "auto"}, "dnsbl_list", "auto"},
      {{"", "--dnsbl_list", ""}, "dnsbl_list", ""},
      {{"", "--lbl_list", ""}, "lbl_list", ""},
      {{"", "--livefeed", ""}, "livefeed", "no"},
      {{""}, "netcheck", "no"},
      {{"", "--netcheck", "auto"}, "netcheck", "no"},
      {{"", "--netcheck", "yes"}, "netcheck", "yes"},
      {{"", "--enable_stat_file", "no"}, "enable_stat_file", "no"},
      {{"", "--enable_stat_file_upload_thread", "no"}, "enable_stat_file_upload_thread", "no"},
      {{"", "--rbl_multihit", "no", "--rbl_multi_hit", "yes"}, "rbl_multihit", "yes"},
      {{"", "--dnsbl_max_domains", "7"}, "dnsbl_max_domains", "7"},
      {{"", "--dnsbl_max_ips", "3"}, "dnsbl_max_domains", "3"},
      {{"", "--scoring_timeout", "2"}, "max_scoring_time", "1600"},
      {{"", "--max_scoring_time", "0"}, "max_scoring_time", "0"},
      {{"", "--proxy_userpwd", "ann:00"}, "proxy_userpwd", "(not passed)"},
  };
  for (const Case& c : cases) {
    DesktopConfig config;
    config.apply_options(c.arguments);
    EXPECT_EQ(engineOption(config, c.name), c.value) << testing::PrintToString(c.arguments);
  }
}

TEST(DesktopConfig, WhatIsNoPortGivesTheDefault) {
  const std::pair<std::string, int32_t> cases[] = {
      {"1", 1}, {"65535", 65'535}, {"0", 8888}, {"-5", 8888}, {"70000", 8888}, {"http", 8888}, {"", 8888}};
  for (const auto& [value, port] : cases) {
    DesktopConfig config;
    config.apply_options(std::vector<std::string>{"", "--qxserve_port", value});
    EXPECT_EQ(config.qxserve_port, port) << value;
  }
}

TEST(DesktopConfig, SomeFieldsFollowRulesOfTheirOwn) {
  struct Case {
    std::vector<std::string> arguments;
    std::string key, value;
  };
  const Case cases[] = {
      {{"", "--tmf", "1"}, "oe_spam", "90"},
      {{"", "--spam_subject", "70"}, "oe_spam", "70"},
      {{"", "--spam_subject", "70", "--oe_spam", "50"}, "oe_spam", "50"},
      {{"", "--oe_process_timer", "-5"}, "oe_process_timer", "1"},
      {{""}, "use_secure_https", "1"},
      {{"", "--use_secure_https", "maybe"}, "use_secure_https", "0"},
      {{"", "--protocol", "SMTP"}, "protocol", "smtp"},
      {{"", "--config_dir", "/long", "-D", "/short"}, "config_dir", "/long"},
  };
  for (const Case& c : cases) {
    DesktopConfig config;
    config.apply_options(c.arguments);
    EXPECT_EQ(config.listed(c.key), c.value) << testing::PrintToString(c.arguments);
  }
}

}  // namespace
}  // namespace Quellex
