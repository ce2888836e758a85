/*
 * Feeds command lines through OptionStore into a ProxyConfig and checks which value wins, what an
 * option without a usable value leaves behind, and that the help text shows the defaults.
 */
#include "apps/qxrelay/proxy_config.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Quellex {
namespace {

ProxyConfig configOf(std::vector<std::string> arguments, ProxyConfig config = {}) {
  arguments.insert(arguments.begin(), "qxrelay");
  OptionStore options;
  options.parse(arguments);
  config.apply_options(options);
  return config;
}

TEST(ProxyConfig, TakesOptionsInBothForms) {
  // "-P" beats "--protocol" although it comes first, while for the config file the long name wins.
  const ProxyConfig config =
      configOf({"-l", "110", "-L", "7", "-P", "POP3", "--protocol", "smtp", "-c", "a", "--config_file", "b"});
  EXPECT_EQ(config.listen_port, 110);
  EXPECT_EQ(config.connection_limit, 7);
  EXPECT_EQ(config.protocol, "pop3");
  EXPECT_EQ(config.config_file, "b");
}

TEST(ProxyConfig, OptionsWithoutAUsableValue) {
  // "-L" is followed by another option and so has no value: it takes 40 from its table row, not
  // the default 50. "-m" is a text and keeps the "example.org" it started with, whereas "-c" is
  // emptied.
  const ProxyConfig config = configOf(
      {"--quiet", "maybe", "--idle_timeout", "-c", "", "-L", "-m", "-t", "auto", "--outgoing_port", "smtp"},
      {.mx_lookup = "example.org"});
  EXPECT_TRUE(config.quiet);
  EXPECT_EQ(config.idle_timeout, 0);
  EXPECT_EQ(config.connection_limit, 40);
  EXPECT_EQ(config.scoring_timeout, 5);
  EXPECT_EQ(config.outgoing_port, 25);
  EXPECT_EQ(config.config_file, "");
  EXPECT_EQ(config.mx_lookup, "example.org");
}

TEST(ProxyConfig, UsageShowsTheDefaults) {
  const std::string usage = usageText();
  EXPECT_TRUE(usage.starts_with("Quellex SMTP Proxy v1.3\n\nUsage: quellex [options]\n"));
  EXPECT_NE(usage.find("(default \"/etc/quellex/confquellex.conf\")"), std::string::npos);
  EXPECT_NE(usage.find("prepended with the string \"[quellex] \"\n"), std::string::npos);
  // The limit shown is the field's default of 50, not the 40 that a bare "-L" gives.
  EXPECT_NE(usage.find(" -L|--connection_limit number:\n    Maximum number of connections to accept "
                       "simultaneously. A value\n"
                       "    of zero sets no limit on the number of connections.  (default 50)\n"),
            std::string::npos);
  EXPECT_TRUE(usage.ends_with(" -u|--user username:\n    Username to run as. (default \"nobody\")\n\n"));
}

}  // namespace
}  // namespace Quellex
