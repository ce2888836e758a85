/*
 * Checks that names and types of features lead to each other, with and without the 4096 of token
 * codes.
 */
#include "engine/zendo/text/feature_types.h"

#include <gtest/gtest.h>

namespace Quellex {

TEST(FeatureTypes, NamesAndNumbersFindEachOther) {
  EXPECT_STREQ(zendo_feature_type_name(4098), "DOMAIN");
  EXPECT_STREQ(zendo_feature_type_name(5), "IP");
  // Type 0 and the first number behind the list have no name.
  EXPECT_EQ(zendo_feature_type_name(4096), nullptr);
  EXPECT_EQ(zendo_feature_type_name(196), nullptr);
  EXPECT_EQ(zendo_feature_type_by_name("BODYCVSDATE"), 195);
  // Names are compared with their case.
  EXPECT_EQ(zendo_feature_type_by_name("domain"), 0);
  for (int type = 1; type <= ZENDO_FEATURE_TYPE_COUNT; ++type)
    EXPECT_EQ(zendo_feature_type_by_name(zendo_feature_type_name(type)), type);
}

}  // namespace Quellex
