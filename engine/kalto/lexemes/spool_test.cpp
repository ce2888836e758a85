/*
 * Sorts with a limit of 1000 bytes, so that runs end early and spill, once into an existing folder
 * and once into a missing one.
 */
#include "engine/kalto/lexemes/spool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "engine/base/test_folder.h"
#include "engine/kalto/lexemes/common.h"

namespace Quellex {
namespace {

TEST(SpillingSort, MergesRunsAndLeavesNoFile) {
  const TestFolder folder;
  SpillingSort sort({folder.path(), 1000});
  std::vector<std::string> expected, sorted;
  std::mt19937 random(1);
  // Lengths go from 0 to 69, so empty records and two-byte length prefixes occur.
  for (int i = 0; i < 5000; ++i) sort.add(expected.emplace_back(random() % 70, static_cast<char>(random())));
  std::ranges::sort(expected);
  EXPECT_EQ(sort.visit([&](std::string_view record) { return sorted.emplace_back(record), 0; }), LEX_OK);
  EXPECT_EQ(sorted, expected);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(SpillingSort, FailsWhereItCantSpill) {
  const TestFolder folder;
  SpillingSort sort({folder / "missing", 1000});
  // Each takes 9 bytes with its prefix: 4500 in all, which must spill.
  for (int i = 0; i < 500; ++i) sort.add("a record");
  EXPECT_EQ(sort.visit([](std::string_view) { return 0; }), LEX_FILE_ERROR);
}

}  // namespace
}  // namespace Quellex
