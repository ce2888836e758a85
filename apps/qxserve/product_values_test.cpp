/*
 * Blocks the settings store and then frees it, to see that a failure reaches the log and that
 * counts wait in memory for the next update that works.
 */
#include "apps/qxserve/product_values.h"

#include <gmock/gmock.h>

#include "apps/common/installation.h"
#include "engine/base/files.h"
#include "platform/test_support.h"

namespace Quellex {
namespace {

class ProductValuesTest : public platform::UserFolderTest {};

TEST_F(ProductValuesTest, WhatCantBeStoredIsToldAndKept) {
  LogFile log(pathOf("log"), pathOf("older"), 1'000'000);
  ProductValues values(log);
  const platform::SettingsKey key(kProductKey);
  // A plain file in the folder's place keeps the key from being opened.
  ASSERT_TRUE(writeStringToFile("no folder", pathOf("hklm")));

  values.WriteDaemonPort(8901);
  EXPECT_THAT(readFile(pathOf("log")).value_or(""), testing::HasSubstr("Could not open Application Reg Key"));
  values.countRequest();
  values.UpdateNetcheckTotals();

  std::filesystem::remove(pathOf("hklm"));
  values.countRequest();
  values.UpdateNetcheckTotals();
  // 1 from the failed update and 1 from after it.
  EXPECT_EQ(key.readNumber("netcheck_requests"), 2u);
  EXPECT_EQ(key.readNumber("netcheck_slow"), 0u);
}

}  // namespace
}  // namespace Quellex
