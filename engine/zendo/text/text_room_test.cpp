#include "engine/zendo/text/text_room.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(TextRoom, EndsWhereItsPlaceEnds) {
  char place[] = "........";
  TextRoom text(place, 6);
  EXPECT_EQ(text.append("abcd"), 4u);
  EXPECT_EQ(text.appendCharacters("é€"), 2u);
  EXPECT_EQ(text.text(), "abcdé");
  EXPECT_EQ(text.append("x") + text.appendCharacters("x") + text.grow(1), 0u);
  text.append('x');
  EXPECT_EQ(text.room() + text.rest(1).room(), 0u);

  text.erase(1, 2);
  EXPECT_EQ(text.text(), "adé");
  EXPECT_EQ(text.rest(1).room(), 1u);
  text.erase(9, 1);
  text.cut(9);
  EXPECT_EQ(text.text(), "adé");
  text.erase(1, 9);
  text.append("bcdefgh");
  EXPECT_EQ(text.text(), "abcdef");
  EXPECT_STREQ(place + 6, "..");
}

}  // namespace
}  // namespace Quellex
