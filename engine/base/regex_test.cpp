/*
 * Pins down what callers of QXRegex may rely on: flags, offsets, the walk through successive
 * matches, and the behaviour of faulty or too costly expressions. Tables hold the plain cases, and
 * the local split() returns the pieces by value to make them comparable. The last tests lead
 * matches into the bounds for groups, stack, memory and steps, where the result must be an
 * ordinary "no match" or a slower success.
 */
#include "engine/base/regex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> split(const QXRegex& regex, std::string_view text, bool skipEmpty) {
  std::vector<std::string> pieces;
  regex.split(text, pieces, skipEmpty);
  return pieces;
}

TEST(Regex, MatchesByPatternAndFlags) {
  const struct {
    const char* pattern;
    const char* flags;
    const char* text;
    bool matches;
  } cases[] = {
      {"b+", "", "abbc", true},
      {"b+", "", "ABBC", false},
      {"b+", "i", "ABBC", true},
      {"^b", "", "a\nb", false},
      {"^b", "m", "a\nb", true},
      {"a.b", "", "a\nb", false},
      {"a.b", "xs?i", "A\nB", true},
      {"x*", "", "", false},  // nothing matches in an empty text
      {"x*", "", "abc", true},
      {"a\\yb", "", "ayb", true},               // an unknown escape is the letter
      {"\\bcaf\xE9$", "", "un caf\xE9", true},  // bytes, not UTF-8
      {"(", "", "(", false},
  };
  for (const auto& c : cases) {
    const QXRegex regex(c.pattern, c.flags);
    EXPECT_EQ(regex.matches(c.text), c.matches) << c.pattern << " in " << c.text;
    // With few groups both ways of asking must agree; they part only beyond 99.
    EXPECT_EQ(regex.find(c.text).has_value(), c.matches) << c.pattern << " in " << c.text;
  }
}

TEST(Regex, FindStartsAtAnOffsetAndSeesWhatStandsBefore) {
  const QXRegex word("\\bb");
  // The "b" at 1 is at the offset, but the "a" before it denies the word boundary, so the match is
  // at 3.
  const auto match = word.find("ab b", 1);
  ASSERT_TRUE(match);
  EXPECT_EQ(match->start, 3u);
  EXPECT_EQ(match->end, 4u);
  // 4 is the end of the text and still a valid offset, 5 is beyond it; neither finds anything.
  EXPECT_FALSE(word.find("ab b", 4));
  EXPECT_FALSE(word.find("ab b", 5));
}

TEST(Regex, DotAllTakesTheGroupOutOfAnyCharacterOrLineFeed) {
  const QXRegex regex("a(.|\\n)b(.|\\n)(c)", "s");
  std::vector<std::vector<std::string>> found;
  EXPECT_EQ(regex.matchAll("a\nb\nc", found), 1);
  EXPECT_THAT(found, ElementsAre(ElementsAre("a\nb\nc", "c")));
}

TEST(Regex, WorksThroughSuccessiveMatches) {
  const QXRegex comma(",");
  EXPECT_EQ(comma.countMatches("a,b,,c,"), 4);
  EXPECT_THAT(split(comma, ",a,,b,", false), ElementsAre("", "a", "", "b", ""));
  EXPECT_THAT(split(comma, ",a,,b,", true), ElementsAre("a", "b"));
  EXPECT_THAT(split(comma, "ab", true), ElementsAre("ab"));
  EXPECT_THAT(split(comma, "", false), IsEmpty());

  // "$0" shows that the replacement is inserted as it stands, not as a reference to the match.
  const struct {
    int maxCount;
    const char* result;
  } replaced[] = {{-1, "a$0b$0$0c"}, {2, "a$0b$0,c"}, {1, "a$0b,,c"}, {0, "a$0b,,c"}};
  for (const auto& r : replaced)
    EXPECT_EQ(comma.replaceAll("a,b,,c", "$0", r.maxCount), r.result) << r.maxCount;

  // The old entry must be gone afterwards, as matchAll() replaces the contents where split()
  // appends.
  std::vector<std::vector<std::string>> found = {{"old"}};
  EXPECT_EQ(QXRegex("(a)|(b)").matchAll("ab", found), 2);
  EXPECT_THAT(found, ElementsAre(ElementsAre("a", "a", ""), ElementsAre("b", "", "b")));
}

TEST(Regex, EmptyMatchesMoveOnAByte) {
  const QXRegex regex("x*");
  EXPECT_EQ(regex.countMatches("axxb"), 3);
  EXPECT_EQ(regex.replaceAll("axxb", "-"), "-a--b");
  // The matches at 1 and 3 are empty and take nothing away: the pieces are 0 to 1, 1 to 3 and 3 to
  // 4.
  EXPECT_THAT(split(QXRegex("(?=b)"), "abab", true), ElementsAre("a", "ba", "b"));
}

TEST(Regex, AFaultyPatternLeavesAnEmptyExpression) {
  // Begins with a valid pattern, so that the failed compile() has something to discard.
  QXRegex regex("a");
  EXPECT_FALSE(regex.compile("a)"));
  EXPECT_FALSE(regex);
  const QXRegex copy = regex;
  EXPECT_FALSE(copy.matches("a"));
  EXPECT_EQ(copy.countMatches("a"), 0);
  EXPECT_EQ(copy.replaceAll("a", "b"), "a");
  EXPECT_THAT(split(copy, "a", false), IsEmpty());
  std::vector<std::vector<std::string>> found = {{"old"}};
  EXPECT_EQ(copy.matchAll("a", found), 0);
  EXPECT_THAT(found, IsEmpty());
}

TEST(Regex, MoreThan99GroupsCountOnlyForMatches) {
  std::string pattern, text;
  // 100 groups and the whole match need 101 pairs of offsets, one more than there is room for, so
  // PCRE reports 0.
  for (int i = 0; i < 100; i++) pattern += "(a)", text += 'a';
  const QXRegex regex(pattern);
  EXPECT_TRUE(regex.matches(text));
  EXPECT_FALSE(regex.find(text));
  EXPECT_EQ(regex.countMatches(text), 0);
}

TEST(Regex, LimitsEndAMatchButNotTheProcess) {
  // Needs more stack than JIT has, and succeeds without.
  const std::string letters = "<" + std::string(20000, 'a') + ">";
  // Each letter passes through the group, which makes the stack needed grow with the text. The
  // match ends at 20002, so the slower way must also hand back its offsets.
  const auto match = QXRegex("<(a|b)*>").find(letters);
  ASSERT_TRUE(match);
  EXPECT_EQ(match->end, letters.size());

  // Needs more memory than any limit.
  EXPECT_FALSE(QXRegex("<(a|b)*>").matches("<" + std::string(5'000'000, 'a') + ">"));
  // Needs 2^40 steps.
  EXPECT_FALSE(QXRegex("^(a+)+$", "", 100'000).matches(std::string(40, 'a') + "b"));

  // Finds its way after some 2^18 steps, if it may take them.
  const char* const pattern = "^(?:(?:a+)+b|a+c)";
  // The first branch tries the ways to divide 18 letters before it fails for want of a "b"; only
  // then does the second find the "c". With 1500 steps the search ends inside the first branch,
  // and the match that exists is reported as none.
  const std::string text = std::string(18, 'a') + "c";
  EXPECT_TRUE(QXRegex(pattern).matches(text));
  EXPECT_FALSE(QXRegex(pattern, "", 1500).matches(text));
}

}  // namespace
}  // namespace Quellex
