#include "engine/update/rule_lines.h"

#include <gmock/gmock.h>

namespace Quellex {
namespace {

using testing::ElementsAre;

std::vector<std::string> fieldsOf(std::string_view text, RuleLineFields cutting) {
  const RuleLine line(text, cutting);
  std::vector<std::string> fields;
  for (size_t i = 0; i < 12 && line.is("", i + 1); ++i) fields.push_back(line.field(i));
  return fields;
}

TEST(RuleLine, IsCutAsItsSetAsks) {
  using enum RuleLineFields;
  EXPECT_THAT(fieldsOf("+,dom,5,mail.example,7", plain), ElementsAre("+", "dom", "5", "mail.example", "7"));
  EXPECT_THAT(fieldsOf("+,dom,5,,7", plain), ElementsAre("+", "dom", "5"));
  EXPECT_THAT(fieldsOf("1,2,3,4,5,6,7,8", plain), ElementsAre("1", "2", "3", "4", "5", "6", "7"));
  EXPECT_THAT(fieldsOf("+,pink,1,key\r", plain), ElementsAre("+", "pink", "1", "key\r"));
  const std::string tooLong(1500, 'x');
  EXPECT_THAT(fieldsOf("+,dom," + tooLong + ",7", plain), ElementsAre("+", "dom", tooLong.substr(0, 1023)));

  EXPECT_THAT(fieldsOf("+,rule,12\tbody\ta,b,,c", rule), ElementsAre("+", "rule", "12\tbody\ta,b,,c"));
  EXPECT_THAT(fieldsOf("+,rule," + tooLong, rule), ElementsAre("+", "rule", tooLong));

  EXPECT_THAT(fieldsOf("+,ehosters,a\\,b,,c\\\\", escaped), ElementsAre("+", "ehosters", "a,b", "", "c\\"));
}

TEST(RuleLine, KindsAndNumbersAreReadLoosely) {
  const RuleLine line("+,DOMAIN,-5,4294967295,99999999999,x", RuleLineFields::plain);
  EXPECT_TRUE(line.is("dom", 5));
  EXPECT_FALSE(line.is("dom", 7));
  EXPECT_FALSE(line.is("domains", 1));
  EXPECT_EQ(line.number(2), -5);
  EXPECT_EQ(line.address(3), 4294967295u);
  EXPECT_EQ(line.address(4), 4294967295u);
  EXPECT_EQ(line.number(5), 0);
  EXPECT_EQ(line.number(9), 0);
}

TEST(RuleLine, AFileIsHandedOverLineByLine) {
  struct : RuleLineSink {
    void line(const RuleLine& line) override { lines.emplace_back(line.text()); }
    std::vector<std::string> lines;
  } store;
  parse_rule_lines("\xEF\xBB\xBF+,a\n\n-,b", store);
  EXPECT_THAT(store.lines, ElementsAre("+,a", "", "-,b"));
}

}  // namespace
}  // namespace Quellex
