/*
 * Checks the way of a rule from text to use: formulas and tab-separated lines are parsed, a vector
 * orders and thins out the rules, and its word filter and index pick those that a text may hit.
 * Tests that fill a vector add lines for engine 6005002 and, where order or words matter, call
 * `reorder` before they ask. The filter answers in positions, which are read against the order
 * that this call leaves.
 */
#include <gmock/gmock.h>

#include <map>
#include <set>

#include "engine/base/text.h"
#include "engine/rules/rule_word_index.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

TEST(RuleFormula, BindsNotThenAndThenOr) {
  const std::set<int32_t> hits = {1, 2};
  const auto hasHit = [&](int32_t id) { return hits.contains(id); };
  struct Case {
    const char* text;
    bool holds;
  };
  // `1 | 3 & 4` holds only because `&` binds first: read from the left it would be `(1 | 3) & 4`,
  // which fails without rule 4. Doubled signs mean the same as single ones.
  for (const auto& [text, holds] : {Case{"1", true}, Case{"3", false}, Case{"!3", true}, Case{"1 & 2", true},
                                    Case{"1&3", false}, Case{"1 | 3 & 4", true}, Case{"(1 | 3) & 4", false},
                                    Case{"!(1 & 3) && 2", true}, Case{"!1 || !3", true}, Case{"!!2", true}}) {
    const auto formula = RuleFormula::parse(text);
    ASSERT_TRUE(formula) << text;
    EXPECT_EQ(formula->holds(hasHit), holds) << text;
  }
  for (const char* text : {"", "&", "1 &", "(1", "1)", "1 2", "a", "99999999999"}) {
    EXPECT_FALSE(RuleFormula::parse(text)) << text;
  }
  // With a recursion for each bracket and no limit, parsing could exhaust the stack before it
  // refused this text.
  EXPECT_FALSE(RuleFormula::parse(std::string(100000, '(') + "1"));
}

TEST(Rule, KeepsEveryColumn) {
  const auto rule = QXRule::parse(
      "12\tSubject\t^free.(.*)\t7.5\tis\tFree|gratis, offer\t1.2\t6.5.2\tOffers something\t1", 0);
  ASSERT_TRUE(rule);
  EXPECT_EQ(rule->id, 12);
  EXPECT_EQ(rule->type, RuleType::header);
  EXPECT_EQ(rule->header, "Subject");
  EXPECT_EQ(rule->score, 7.5);
  // A comma separates groups that must each be met, a bar the alternatives within one. The words
  // come out trimmed and in lower case.
  EXPECT_THAT(rule->requiredWords, ElementsAre(ElementsAre("free", "gratis"), ElementsAre("offer")));
  EXPECT_EQ(rule->explanation, "Offers something");
  EXPECT_EQ(rule->category, kPhishingCategory);
  EXPECT_TRUE(rule->valid && rule->active);
  EXPECT_TRUE(rule->expression.matches("FREE\noffer"));
  // A version counts as major * 1000000 + minor * 1000 + patch. The columns 1.2 and 6.5.2 thus
  // span 1002000 to 6005002, the upper end included.
  EXPECT_TRUE(rule->isForEngine(6005002));
  EXPECT_FALSE(rule->isForEngine(6005003));
  EXPECT_FALSE(rule->isForEngine(1001000));
}

TEST(Rule, ReadsEachType) {
  // An end left empty is open: `links:3:` takes 3 and 1e9, but not 2.
  const auto range = QXRule::parse("1\tfieldrange\tlinks:3:\t5", 0);
  EXPECT_EQ(range->test, "links");
  EXPECT_TRUE(range->range.contains(3) && range->range.contains(1e9) && !range->range.contains(2));
  const auto count = QXRule::parse("2\tRulesCount\t2:3:10,11,12\t5", 0);
  EXPECT_THAT(count->countedRules, ElementsAre(10, 11, 12));
  EXPECT_TRUE(count->range.contains(2) && !count->range.contains(4));
  EXPECT_EQ(QXRule::parse("3\tfunction\tno_date\t5", 0)->test, "no_date");
  for (const char* line :
       {"4\teditdistance\tviagra:1\t5", "5\tfuzzyalt\tviagra:1\t5", "6\tsmtp_auth\tx\t5"}) {
    EXPECT_TRUE(QXRule::parse(line, 0)->valid) << line;
  }
}

TEST(Rule, SaysWhyItCantBeBuilt) {
  EXPECT_FALSE(QXRule::parse("", 0));
  EXPECT_FALSE(QXRule::parse("body\tx", 0));
  // Unlike the two lines above, these begin with an id. That is enough for a rule object, through
  // which `addRule` can report the problem by id.
  for (const char* line : {"1", "1\tbody", "1\tbody\t(", "1\tboolean\t1 &", "1\tfieldrange\tlinks",
                           "1\tfieldrange\tx:a:2", "1\trulescount\t1:2", "1\trulescount\t1:2:x"}) {
    const auto rule = QXRule::parse(line, 0);
    ASSERT_TRUE(rule) << line;
    EXPECT_FALSE(rule->valid || rule->active) << line;
    EXPECT_NE(rule->problem, "") << line;
  }
}

TEST(RuleVector, ReplacesRemovesAndReports) {
  QXRuleVector rules;
  rules.addRule("1\tbody\told\t1", 6005002, 0);
  rules.addRule("2\tbody\t(\t1", 6005002, 0);
  rules.addRule("3\tbody\tlater\t1\t\t\t7.0", 6005002, 0);
  rules.addRule("1\tbody\tnew\t1", 6005002, 0);
  rules.addRule("", 6005002, 0);
  // The second line for rule 1 took the place of the first, rule 3 starts at engine 7.0, and the
  // empty line defines nothing.
  EXPECT_EQ(rules.size(), 2);
  EXPECT_EQ(rules.find(1)->pattern, "new");
  EXPECT_EQ(rules.find(3), nullptr);
  EXPECT_THAT(rules.takeProblems(), ElementsAre(HasSubstr("Rule 2: ")));
  EXPECT_TRUE(rules.takeProblems().empty());
  rules.removeRule("1\tbody\tnew\t1");
  EXPECT_EQ(rules.find(1), nullptr);
  // Removing rule 1 moved rule 2 from position 1 to 0, so this lookup relies on the positions
  // being numbered anew.
  EXPECT_EQ(rules.find(2)->id, 2);
}

TEST(RuleVector, PutsRulesBehindThoseTheyAskFor) {
  QXRuleVector rules;
  for (const char* line : {"1\tboolean\t2 & 4\t1", "2\trulescount\t1::3,4\t1", "3\tbody\tx\t1\t\t\t\t\t\t1",
                           "4\tbody\ty\t1", "5\tboolean\t6\t1", "6\tboolean\t5\t1"}) {
    rules.addRule(line, 6005002, 0);
  }
  rules.reorder(false);
  std::vector<int32_t> order;
  for (const auto& rule : rules.all()) {
    EXPECT_EQ(rule->position, order.size());
    order.push_back(rule->id);
  }
  // Rule 1 waits for 2, which waits for 3 and 4; so 3, 4, 2, 1. Rule 5 then waits for 6, whose
  // wish for 5 is passed over because 5 is already waiting, so 6 comes first.
  EXPECT_THAT(order, ElementsAre(3, 4, 2, 1, 6, 5));
}

TEST(RuleVector, WhatFraudRulesAskForRemainsWithoutPoints) {
  QXRuleVector rules;
  for (const char* line :
       {"1\tboolean\t2 & !5\t1\t\t\t\t\t\t1", "2\trulescount\t1::3,4\t1", "3\tbody\tx\t1\t\t\t\t\t\t1",
        "4\tbody\ty\t1", "5\tbody\t(\t1", "6\tbody\tz\t1", "7\tboolean\t1 & 6\t1"}) {
    rules.addRule(line, 6005002, 0);
  }
  rules.reorder(true);
  std::map<int32_t, double> active;
  for (const auto& rule : rules.all()) {
    if (rule->active) active[rule->id] = rule->score;
  }
  // Rules 1 and 3 are about phishing and keep their points. Rule 1 asks for 2, which asks for 4,
  // so both stay active with a score of 0. Rule 5 is asked for too but can't be built, and 6 is
  // asked for only by 7, which is itself dropped.
  EXPECT_THAT(active, ElementsAre(Pair(1, 1), Pair(2, 0), Pair(3, 1), Pair(4, 0)));
}

TEST(RuleVector, RulesMayAskForEachOtherInALongRow) {
  constexpr int kRules = 50'000;
  QXRuleVector rules;
  // Each rule asks for the next, so the first one waits for the whole row, and the order comes out
  // reversed. The last asks for an id that doesn't exist, which is ignored.
  for (int id = 1; id <= kRules; ++id)
    rules.addRule(formatString("%d\tboolean\t%d\t1", id, id + 1), 6005002, 0);
  rules.reorder(false);
  ASSERT_EQ(rules.size(), size_t{kRules});
  EXPECT_EQ(rules.all().front()->id, kRules);
  EXPECT_EQ(rules.all().back()->id, 1);
}

TEST(RuleWordFilter, LetsThroughWhatCanHit) {
  QXRuleVector rules;
  for (const char* line : {"1\tbody\tx\t1", "2\tbody\tx\t1\t\tshe,hers", "3\tbody\tx\t1\t\this|he",
                           "4\tbody\tx\t1\t\tus hers", "5\tbody\tx\t1\t\tgr\xc3\xbc\xc3\x9f"}) {
    rules.addRule(line, 6005002, 0);
  }
  rules.reorder(false);
  const auto mayHit = [&](std::vector<std::string_view> texts) {
    RuleWordFilter::Seen headers, body;
    for (const auto text : texts) rules.wordFilter().scan(text, body);
    // These words stand in a header and must not let body rules through.
    rules.wordFilter().scan("a header with she, hers, his and us hers", headers);
    std::vector<int32_t> ids;
    for (const uint32_t position : rules.wordFilter().select(headers, body))
      ids.push_back(rules.all()[position]->id);
    return ids;
  };
  EXPECT_THAT(mayHit({}), ElementsAre(1));
  EXPECT_THAT(mayHit({"uSHErs"}), ElementsAre(1, 2, 3));  // overlapping words are all found
  // Words add up over the parts of a body: `she` comes from one text and `hers` from the other.
  EXPECT_THAT(mayHit({"she", "hers"}), ElementsAre(1, 2, 3));
  EXPECT_THAT(mayHit({"t\xc3\xbchis"}), ElementsAre(1, 3));
  // After `us her` the scan meets a space instead of an `s` and must still find the `us hers` that
  // follows. Rule 2 stays out for want of `she`.
  EXPECT_THAT(mayHit({"us her us hers gr\xc3\xbc\xc3\x9f"}), ElementsAre(1, 3, 4, 5));

  // A long text is read in several lanes, and a word may lie across their borders.
  for (const size_t length : {50, 56, 57, 58, 59, 700}) {
    for (size_t at = 0; at <= length; ++at) {
      const std::string text = std::string(length, '.').insert(at, "us hers");
      ASSERT_THAT(mayHit({text}), ElementsAre(1, 3, 4)) << at << " of " << length;
    }
  }
}

TEST(RuleWordFilter, AGapStandsForAnyWhiteSpace) {
  const std::string far = std::string(500, ' ');  // across the borders of all lanes
  // A gap takes a run of white space of any length, but at least one character, hence no hit in
  // `next ofkin`. The parts must follow each other in order, and an earlier lone `kin` must not
  // spoil a later full match. A plain space in a word stands only for itself.
  const std::tuple<std::string, std::string, bool> cases[] = {
      {R"(next\sof\skin)", "NEXT \r\n\tof Kin", true},
      {R"(next\sof\skin)", "next" + far + "of" + far + "kin", true},
      {R"(next\sof\skin)", "a kin, the next of kin", true},
      {R"(next\sof\skin)", "next ofkin", false},
      {R"(next\sof\skin)", "text of kin", false},
      {R"(next\sof\skin)", " of kin", false},
      {R"(next\sof\skin)", "kin", false},
      {R"(of\s\skin)", "of  kin", true},
      {R"(\skin)", "\nkin", true},
      {R"(\skin)", "akin", false},
      {"of kin", "of\nkin", false},
  };
  for (const auto& [word, text, found] : cases) {
    QXRuleVector rules;
    rules.addRule("1\tbody\tx\t1\t\t" + word, 6005002, 0);
    rules.reorder(false);
    RuleWordFilter::Seen body;
    rules.wordFilter().scan(text, body);
    EXPECT_EQ(rules.wordFilter().select({}, body).size(), found ? 1 : 0) << word << " in " << text;
  }
}

TEST(RuleWordIndex, NamesTheRulesThatATextConcerns) {
  QXRuleVector rules;
  for (const char* line : {"1\tbody\tx\t1", "2\tbody\tx\t1\t\tfree,offer", "3\tSubject\tx\t1\t\tfree",
                           "4\tSubject\tx\t1", "5\tbody\t(\t1\t\tfree", "6\tFrom\tx\t1\t\tfree"}) {
    rules.addRule(line, 6005002, 0);
  }
  rules.reorder(false);
  QXRuleWordIndex index;
  std::set<int32_t> ids;
  RuleWordFilter::Seen seen;
  index.matchText(ids, "body", "free offer");
  index.selectRules(ids, "free offer", seen);
  EXPECT_THAT(ids, ElementsAre());  // an index that was not built knows no rules

  index.build(&rules);
  const auto matched = [&](const char* section, const char* text) {
    std::set<int32_t> hits;
    index.matchText(hits, section, text);
    return hits;
  };
  // Rule 1 needs no words, so `matchText` leaves it out, and rule 5 is not valid.
  EXPECT_THAT(matched("body", "A FREE Offer"), ElementsAre(2));
  EXPECT_THAT(matched("body", "free"), ElementsAre());
  EXPECT_THAT(matched("subject", "free offer"), ElementsAre(3));
  EXPECT_THAT(matched("To", "free offer"), ElementsAre());

  index.selectRules(ids, "free", seen);
  EXPECT_THAT(ids, ElementsAre(1));
  // Rule 2 needs both words. It is found now because `seen` still holds `free` from the call
  // before.
  index.selectRules(ids, "offer", seen);  // another part of the same body
  EXPECT_THAT(ids, ElementsAre(1, 2));
}

}  // namespace
}  // namespace Quellex
