/*
 * Checks the lower-casing of tokens by their code, and the reading and writing of trust classes as
 * text.
 */
#include "engine/zendo/text.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(ZendoText, LowerCasesWordTokensOnly) {
  char buffer[4];
  size_t length = sizeof buffer;
  EXPECT_EQ(zendo_token_to_lower(4115, "ABCDE", buffer, length), 0);
  EXPECT_EQ(std::string_view(buffer, length), "abc");
  // The length is the room on entry and the bytes written on return, so it must be set anew. The
  // last call below leaves it at 0 and gets 7.
  length = sizeof buffer;
  EXPECT_EQ(zendo_token_to_lower(4106, "ABC", buffer, length), 0);
  EXPECT_EQ(length, 0u);
  EXPECT_EQ(zendo_token_to_lower(4115, "ABC", buffer, length), 7);
}

TEST(ZendoText, ReadsTrustClasses) {
  const std::pair<std::string, zendo_trust_class> cases[] = {{"HAM,1,2,3", {1, 1, 2, 3}},
                                                             {"1F,0,0,0", {31, 0, 0, 0}},
                                                             {"FOO,0,0,0", {6, 0, 0, 0}},
                                                             {"HIT,a,B,ff", {255, 10, 11, 255}}};
  for (const auto& [text, expected] : cases) {
    zendo_trust_class record{};
    EXPECT_TRUE(zendo_parse_trust_class(text, record)) << text;
    EXPECT_EQ(record, expected) << text;
  }
  for (const char* text : {"HAM", ",1,2,3", "HAM,1,2", "HAM,1,2,x"}) {
    zendo_trust_class record{};
    EXPECT_FALSE(zendo_parse_trust_class(text, record)) << text;
  }
  // Reading takes hex digits of either case, one or two; writing gives two capitals. Class 6 is
  // read from FOO but written as 06.
  EXPECT_EQ(zendo_format_trust_class({2, 10, 0, 255}), "SPAM,0A,00,FF");
  EXPECT_EQ(zendo_format_trust_class({6, 0, 0, 0}), "06,00,00,00");
}

}  // namespace
}  // namespace Quellex
