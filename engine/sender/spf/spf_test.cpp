/*
 * Tests the SPF check, its messages, the macros and the store without a network. The fixture Spf
 * holds a small name zone in a map; its check method runs a QXSpfCheck in rounds, taking the open
 * questions and answering them from the zone until a result comes. The number of questions in each
 * round is kept, so that tests can also judge how the names were asked. The later tests need no
 * zone and call the classes directly.
 */
#include <gmock/gmock.h>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/sender/spf/spf_check.h"
#include "engine/sender/spf/spf_macros.h"
#include "engine/sender/spf/spf_store.h"

namespace Quellex {
namespace {

using enum SpfResult;

struct Spf : testing::Test {
  SpfResult check(std::optional<std::string_view> record, int32_t limit = 20) {
    QXSpfCheck spf(ipFromString("192.0.2.7"), "mx.example.net", "<ann@a.b.example.org>", limit);
    // Cleared for each check, so a test sees the rounds of its last check only.
    rounds.clear();
    for (;;) {
      if (const auto result = spf.spf_check_domain(record)) return *result;
      const auto questions = spf.takeQuestions();
      // Without a result and without questions the loop would never end, so this fails the test
      // instead.
      if (questions.empty()) throw std::logic_error("it waits for nothing");
      rounds.push_back(questions.size());
      // A null answer stands for silence, and only silent.test gets it. Any other name missing
      // from the zone gets an empty list, which the index operator adds to the map.
      for (const auto& question : questions)
        spf.answer(question, question.name == "silent.test" ? nullptr : &zone[question]);
    }
  }
  // Makes the list when the name has none yet. The reference stays valid while other names are
  // added, as std::map doesn't move its elements.
  std::vector<std::string>& texts(const std::string& name) { return zone[{SpfQuestion::txt, name}]; }

  // i.test fails the client and passes others, and nothost.test fails whoever has an address of
  // host.test. Of the names for the client's address, forged.example.org has no address here,
  // while host.test leads back to 192.0.2.7.
  std::map<SpfQuestion, std::vector<std::string>> zone = {
      {{SpfQuestion::txt, "i.test"}, {"google-site-verification=x", "v=spf1 -ip4:192.0.2.7 +all"}},
      {{SpfQuestion::txt, "pass.test"}, {"v=spf1 ip4:192.0.2.0/24 -all"}},
      {{SpfQuestion::txt, "nothost.test"}, {"v=spf1 -a:host.test"}},
      {{SpfQuestion::txt, "two.test"}, {"v=spf1 +all", "V=SPF1 +all"}},
      {{SpfQuestion::txt, "odd.test"}, {"v=spf1x +all"}},
      {{SpfQuestion::txt, "loop.test"}, {"v=spf1 include:loop.test"}},
      {{SpfQuestion::cname, "alias.test"}, {"pass.test"}},
      {{SpfQuestion::a, "host.test"}, {"198.51.100.1", "192.0.2.7"}},
      {{SpfQuestion::a, "a.b.example.org"}, {"192.0.2.8"}},
      {{SpfQuestion::a, "7.2.0.192.ann.test"}, {"127.0.0.2"}},
      {{SpfQuestion::mx, "mail.test"}, {"silent.test", "Host.test."}},
      {{SpfQuestion::mx, "dead.test"}, {"silent.test"}},
      {{SpfQuestion::ptr, "7.2.0.192.in-addr.arpa"}, {"forged.example.org", "host.test"}},
  };
  std::vector<size_t> rounds;  // how many questions each had
};

TEST_F(Spf, TermsCountInOrder) {
  const std::pair<std::string, SpfResult> kCases[] = {
      {"", neutral},
      {"-all", fail},
      {" ~ALL ", softfail},
      {"IP4:192.0.2.0/24 -all", pass},
      {"ip4:192.0.3.0/24 ip4:192.0.2.7/33 ip4:192.0.2 ip6:::/0 -all", fail},
      {"ip4:0.0.0.0/0 -all", pass},
      {"include:i.test ?all", neutral},
      {"-include:pass.test ip4:192.0.2.7", fail},
      {"include:nothost.test ~all", softfail},
      {"include:alias.test -all", pass},
      {"include:missing.test +all", temperror},
      {"include:silent.test +all", temperror},
      {"ip4:192.0.2.7 include:silent.test", pass},
      {"include:two.test", permerror},
      {"include:odd.test", permerror},
      {"include:loop.test", permerror},
      {"redirect=pass.test", pass},
      {"redirect=i.test redirect=pass.test", fail},
      {"redirect=pass.test ~all", softfail},
      {"a -all", fail},
      {"a/28//64 -all", pass},
      {"a//28 a:missing.test a:bad..name -all", fail},
      {"?a:host.test/32", neutral},
      {"mx:mail.test -all", pass},
      {"mx:dead.test -all", temperror},
      {"mx:silent.test -all", temperror},
      {"ptr:test -all", pass},
      {"ptr:example.org ptr:st -all", fail},
      {"exists:%{ir}.%{l}.test -all", pass},
      {"exists:%{p}.example.org exists:%{ -all", fail},
      {"a:%{p} -all", pass},
      {"foo=bar exp=x v=spf2 default=softdeny", softfail},
      {"default=other", otherDefault},
      {"foo:bar +all", unknownTerm},
      {"allow", unknownTerm},
      {"include", permerror},
      {"exp", permerror},
      {"+all v=spf1", permerror},
      {"x=" + std::string(1000, 'x') + " -all", fail},
  };
  for (const auto& [terms, result] : kCases) EXPECT_EQ(check("v=spf1 " + terms), result) << terms;
  // Without the version in front, even "-all" has no effect.
  EXPECT_EQ(check("-all"), neutral);
}

// With no record passed in, the check has to ask for the TXT records of the sender's domain.
TEST_F(Spf, ThePublishedRecordIsTheOneOfVersionOne) {
  EXPECT_EQ(check({}), none);
  // "v=spf10" begins like version one but goes on, so just the last text counts and its "-all"
  // gives fail.
  texts("a.b.example.org") = {"other", "v=spf10 +all", "v=spf1 -all"};
  EXPECT_EQ(check({}), fail);
  // A second record of version one makes the choice ambiguous, which is an error even though this
  // one has no terms.
  texts("a.b.example.org").push_back("v=spf1");
  EXPECT_EQ(check({}), permerror);
}

TEST_F(Spf, AllNamesOfALevelAreAskedTogetherAndOnce) {
  texts("outer.test") = {"v=spf1 include:i.test mx:mail.test"};
  EXPECT_EQ(check("v=spf1 include:i.test a mx include:outer.test -all a:never.test"), pass);
  // First come the texts of i.test and outer.test and the A and MX records of the sender's domain;
  // never.test stands behind "-all" and is not asked. Then only the MX of mail.test is new, since
  // i.test is known already. Last come the addresses of its two hosts, of which "Host.test." has
  // to find host.test.
  EXPECT_THAT(rounds, testing::ElementsAre(4, 1, 2));
}

TEST_F(Spf, EveryCheckEnds) {
  for (int i = 0; i < 300; ++i)
    texts(formatString("n%d.test", i)) = {formatString("v=spf1 include:n%d.test", i + 1)};
  // Ends the chain early. Index 0 exists only because the loop above has filled this name.
  texts("n18.test")[0] = "v=spf1 +all";
  // The record passed in and n1 to n18 make 19, one below the limit of 20.
  EXPECT_EQ(check("v=spf1 include:n1.test"), pass);
  EXPECT_EQ(check("v=spf1 include:n0.test"), permerror);  // the twentieth record
  EXPECT_EQ(check("v=spf1 include:n0.test", 256), pass);
  // From n19 on, no record ends the chain before n299. The limit is out of the way here, so
  // something else must stop the check.
  EXPECT_EQ(check("v=spf1 include:n19.test", INT32_MAX), permerror);
  // That is 100 rounds, whatever limit the caller gives.
  EXPECT_EQ(rounds.size(), 100u);

  // Each record leads twice to the next.
  for (int i = 0; i < 60; ++i)
    texts(formatString("n%d.test", i)) = {
        formatString("v=spf1 include:n%d.test include:n%d.test", i + 1, i + 1)};
  // The last record matches nothing, so both includes of each level would be followed: 2 to the
  // power of 60 paths. With only 61 names in a row, a bound on rounds alone wouldn't end this.
  texts("n60.test")[0] = "v=spf1";
  EXPECT_EQ(check("v=spf1 include:n0.test", INT32_MAX), permerror);
}

TEST_F(Spf, OtherRecordsAreTriedUntilOnePasses) {
  QXSpfCheck spf(ipFromString("192.0.2.7"), "", "a.b.example.org", 20);
  std::optional<SpfResult> result;
  // The zone has no record for the domain, and the first text here doesn't match, as i.test fails
  // the client. The pass must therefore come from kBestGuess.
  while (!(result = spf.spf_check({"v=spf1 include:i.test", std::string(QXSpfCheck::kBestGuess)}))) {
    for (const auto& question : spf.takeQuestions()) spf.answer(question, &zone[question]);
  }
  EXPECT_EQ(result, pass);
  // Passes at the first call, before any answer, with neither a HELO name nor a sender.
  EXPECT_EQ(QXSpfCheck(ipFromString("127.0.0.1"), "", "", 20).spf_check(), pass);
}

TEST(SpfTexts, TellTheResultWithoutAQuestion) {
  QXSpfCheck spf(ipFromString("192.0.2.7"), "mail.example.org", "ann@example.org", 20);
  // The second "exp" replaces the first. The broken "%{" doesn't replace it, and "exp=late" comes
  // after the match. No name was looked up for the address, so "%{p}" reads "unknown".
  EXPECT_EQ(spf.spf_check_domain("v=spf1 exp=first exp=%{ir}.%{p}.%{d} exp=%{ -all exp=late"), fail);
  EXPECT_EQ(spf.explanation(), "7.2.0.192.unknown.example.org");
  EXPECT_EQ(spf.message(fail), "policy result: (fail) from rule (-all)");
  // example.org is the sender's own domain, so the include leads back to where it started. value()
  // would throw if the check had a question first.
  EXPECT_EQ(spf.message(spf.spf_check_domain("v=spf1 include:example.org").value()),
            "Recursion loop, terminated.");
  EXPECT_EQ(spf.receivedSpf(fail),
            "Received-SPF: fail (mail.example.org: domain of ann@example.org does not designate 192.0.2.7 as "
            "permitted "
            "sender) receiver=mail.example.org; client_ip=192.0.2.7; envelope-from=ann@example.org;");
  // otherDefault and unknownTerm are left out; they share their names with none and permerror.
  for (const SpfResult result : {pass, none, softfail, permerror, neutral, temperror})
    EXPECT_THAT(spf.receivedSpf(result),
                testing::HasSubstr(": " + std::string(spfStatusName(result)) + " ("));
}

TEST(SpfMacros, AreExpandedLeftToRight) {
  // Has no value for "q", which tests that such a letter stands for itself.
  const auto values = [](char letter) -> std::optional<std::string> {
    if (letter == 'l') return "strong-bad";
    if (letter == 's') return "a.-b-c";
    return letter == 'd' ? std::optional("a.b.example.org") : std::nullopt;
  };
  // In "%{s-.}" each character parts the value by itself: "a.-b-c" becomes "a", "", "b" and "c",
  // and the empty part leaves two dots. "%{l2r+-}" turns "strong-bad" into "bad.strong". A count
  // larger than the number of parts, even one beyond 32 bits, keeps them all, while 0 is
  // malformed.
  const std::pair<const char*, std::optional<std::string>> kCases[] = {{"%{D}", "a.b.example.org"},
                                                                       {"%{d2}", "example.org"},
                                                                       {"%{dr}.x", "org.example.b.a.x"},
                                                                       {"%{d3R}", "example.b.a"},
                                                                       {"%{d4}", "a.b.example.org"},
                                                                       {"%{d99999999999}", "a.b.example.org"},
                                                                       {"%{l-}", "strong.bad"},
                                                                       {"%{lr-}", "bad.strong"},
                                                                       {"%{l1-}", "bad"},
                                                                       {"%{l2r+-}", "bad.strong"},
                                                                       {"%{s-.}", "a..b.c"},
                                                                       {"%{d0}", {}},
                                                                       {"%{dr2}", {}},
                                                                       {"%{d|}", {}},
                                                                       {"%%x%_y%-", "%x y%20"},
                                                                       {"%{q}", "q"},
                                                                       {"%{d", {}},
                                                                       {"%{}", {}},
                                                                       {"%d}", {}},
                                                                       {"x%", {}}};
  for (const auto& [text, expanded] : kCases) EXPECT_EQ(spf_expand_macros(text, values), expanded) << text;
}

TEST(SpfStore, AnEntrysWeightsWinOverTheOptions) {
  QXLog log;
  QXSpfStore store;
  // True although four items are refused: one bad item doesn't spoil the rest. The second item
  // replaces the first, as "A.test" is stored in lower case.
  ASSERT_TRUE(
      store.setSpfList("a.test::first, A.test : fp=-20 ff=50 hs=7 fx=1 fu=1=2 :\"v=spf1 "
                       "ip4:192.0.2.0/24\",b.test,:x:y,c.test:x,d.test:fp=1:",
                       log));
  for (const char* domain : {"b.test", "", "c.test", "d.test"})
    EXPECT_TRUE(store.lookup(domain).empty()) << domain;
  ASSERT_EQ(store.lookup("a.test").size(), 1u);
  const QXSpfEntry entry = store.lookup("a.test")[0];
  EXPECT_EQ(entry.record, "v=spf1 ip4:192.0.2.0/24");

  EngineSettings::Sender options;
  // Each option has a value of its own, so that a mix-up between two results would show in the
  // text below.
  options.spfWeights = {
      .pass = 1, .fail = 2, .softfail = 3, .neutral = 4, .none = 5, .temperror = 6, .permerror = 8};
  options.spfHeloWeights.fail = 9;
  std::string weights;
  for (int result = 0; result <= 8; ++result) {
    // data() fits "%s" because the names are views of whole string literals, which end in a null
    // character.
    weights += formatString("%s=%d ", spfStatusName(SpfResult(result)).data(),
                            entry.weight(SpfResult(result), SpfIdentity::sender, options));
  }
  // pass and fail come from the entry, the rest from the options. Neutral is 4 because "fu=1=2"
  // was skipped. The second none and permerror belong to otherDefault and unknownTerm.
  EXPECT_EQ(weights,
            "pass=-20 none=5 softfail=3 fail=50 permerror=8 neutral=4 none=5 permerror=8 temperror=6 ");
  EXPECT_EQ(entry.weight(softfail, SpfIdentity::helo, options), 7);
  // The entry sets fail for the sender only, so HELO falls back to its own option.
  EXPECT_EQ(entry.weight(fail, SpfIdentity::helo, options), 9);

  store.add("a.test", 7, "x", "");
  store.add("a.test", 7, "x", "");
  EXPECT_TRUE(store.removeKind("a.test", 4));
  // Both equal entries of kind 7 are kept, and removing kind 4 leaves them alone.
  EXPECT_EQ(store.lookup("a.test", 7).size(), 2u);
  EXPECT_FALSE(store.setSpfList(" ", log));
  // The blank list before has emptied the store although it returned false.
  EXPECT_FALSE(store.removeDomain("a.test"));
}

}  // namespace
}  // namespace Quellex
