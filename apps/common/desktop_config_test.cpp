/*
 * Feeds port values through the option parser and checks that only 1 to 65535 get through, with
 * 8888 for the rest.
 */
#include "apps/common/desktop_config.h"

#include "gtest/gtest.h"

namespace Quellex {
namespace {

TEST(DesktopConfig, WhatIsNoPortGivesTheDefault) {
  const std::pair<std::string, int32_t> cases[] = {
      {"1", 1}, {"65535", 65'535}, {"0", 8888}, {"-5", 8888}, {"70000", 8888}, {"http", 8888}, {"", 8888}};
  for (const auto& [value, port] : cases) {
    // A new record a row, so that no earlier port shows through.
    DesktopConfig config;
    OptionStore options;
    options.parse(std::vector<std::string>{"", "--qxserve_port", value});
    config.apply_options(options);
    EXPECT_EQ(config.qxserve_port, port) << value;
  }
}

}  // namespace
}  // namespace Quellex
