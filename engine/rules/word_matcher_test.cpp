#include "engine/rules/word_matcher.h"

#include <gmock/gmock.h>

namespace Quellex {
namespace {

bool finds(const QXWordMatcher& matcher, const std::string& text) {
  std::vector<uint32_t> alone, within;
  matcher.match(text, alone);
  matcher.match("Get " + text + ", or " + text + "!\n", within);
  EXPECT_EQ(alone, within) << text;
  return !alone.empty();
}

TEST(WordMatcher, FindsEveryEditOfOneLetter) {
  for (const std::string word : {"pilot", "viagra", "cialiso", "mortgage", "prescription"}) {
    QXWordMatcher matcher;
    matcher.addMisspelt(word, 7);
    for (size_t i = 0; i <= word.size(); ++i) {
      EXPECT_TRUE(finds(matcher, std::string(word).insert(i, "x"))) << word << i;
      if (i == word.size()) break;
      EXPECT_TRUE(finds(matcher, std::string(word).erase(i, 1))) << word << i;
      EXPECT_TRUE(finds(matcher, std::string(word).replace(i, 1, "\u00e9"))) << word << i;
      if (i == 0) continue;
      std::string swapped = word;
      std::swap(swapped[i - 1], swapped[i]);
      EXPECT_TRUE(finds(matcher, swapped)) << swapped;
    }
  }
  QXWordMatcher matcher;
  matcher.addMisspelt("Viagra", 1);
  matcher.addMisspelt("loan", 2);
  for (const char* text : {"vi@gra", "V1AGRA"}) EXPECT_TRUE(finds(matcher, text)) << text;
  for (const char* text : {"viagra", "VIAGRA", "v1agr4", "vaigar", "viagrass", "viag", "lean", "loans"})
    EXPECT_FALSE(finds(matcher, text)) << text;
}

TEST(WordMatcher, SeesThroughLookAlikesAndSeparators) {
  QXWordMatcher matcher;
  for (uint32_t rule = 0;
       const char* word : {"viagra", "via", "sale", "fail", "cheap pills", "\u0436\u0430\u0440"})
    matcher.addLookAlike(word, rule++);
  for (const char* text :
       {"v1agra", "vi@gr@", "V|AGR4", "v\u00edagra",
        "v\xed"
        "agra",
        "vi\u0430gr\u03b1", "v.i.a.g.r.a", "v i a g r a", "v - i - a", "v|i|a|g|r|a", "vi_agra", "$ale",
        "sa1e", "\uff56iagra", "\U0001D42Fiagra", "vi\u0301agra", "cheap-pills", "che4p pills", "\u0436ap"})
    EXPECT_TRUE(finds(matcher, text)) << text;
  for (const char* text : {"viagra", "ViAgRa", "fall", "5413", "xv1agra", "v1agras", "vi\nagra", "vi....agra",
                           "Cheap Pills", "\u0416\u0430\u0440", "\u0448ap"})
    EXPECT_FALSE(finds(matcher, text)) << text;
}

// A matcher without misspellings passes over most words for speed. It must find what one finds that reads
// them all.
TEST(WordMatcher, PassesOverNoLookAlike) {
  QXWordMatcher hasty, thorough;
  for (QXWordMatcher* matcher : {&hasty, &thorough}) matcher->addLookAlike("sa", 1);
  thorough.addMisspelt("unheard", 2);
  const std::array<const char*, 9> pieces = {"s", "a", "$", "@", "5", "x", " ", "\u00e1", "\xc3"};
  for (size_t number = 0; number < 9 * 9 * 9 * 9 * 9; ++number) {
    std::string text;
    for (size_t rest = number, i = 0; i < 5; ++i, rest /= 9) text += pieces[rest % 9];
    std::vector<uint32_t> found, expected;
    hasty.match(text, found);
    thorough.match(text, expected);
    ASSERT_EQ(found, expected) << text;
  }
}

TEST(WordMatcher, IsNotHeldUpBySignsThatMayBeLetters) {
  QXWordMatcher matcher;
  matcher.addLookAlike(std::string(39, 'l') + "x", 1);
  EXPECT_FALSE(finds(matcher, std::string(2000, '|')));
}

}  // namespace
}  // namespace Quellex
