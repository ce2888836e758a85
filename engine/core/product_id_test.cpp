/*
 * Checks the form of a new id, that it stays the same for its folder, and that another folder gets
 * another.
 */
#include "engine/core/product_id.h"

#include <gtest/gtest.h>

#include <fstream>

#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

TEST(ProductId, IsMadeOnceForEachFolder) {
  const TestFolder one, other;
  const std::string id = getProductId(one.path());
  EXPECT_EQ(id.size(), 32u);
  EXPECT_EQ(id.find_first_not_of("0123456789abcdef"), std::string::npos);
  EXPECT_EQ(getProductId(one.path()), id);
  // Even within one second.
  EXPECT_NE(getProductId(other.path()), id);

  // An id that is already in the file is taken as it is, whatever its form, without the blanks
  // around it.
  std::ofstream(one / "productid") << " given \r\n";
  EXPECT_EQ(getProductId(one.path()), "given");
}

}  // namespace
}  // namespace Quellex
