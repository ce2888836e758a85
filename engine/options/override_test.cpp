/*
 * Checks the option table through its public calls: which layer wins, which names are known, how
 * rule lines are taken, which automatic values are turned down, and whether a merged file carries
 * the same overrides. Most checks compare the plain, "_value" and "_realvalue" forms of one
 * option, since a forced value shows in the last form only. Automatic values are real Lua
 * programs, run by the fixture's own AutomaticWeights.
 */
#include "engine/options/override.h"

#include <gtest/gtest.h>

#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/site_settings.h"
#include "engine/base/test_folder.h"
#include "engine/base/text.h"
#include "engine/options/automatic_weights.h"

namespace Quellex {
namespace {

std::string returning(const std::string& text) {
  return "function option_eval(a) return string.format('" + text + "', 1) end";
}

struct Override : testing::Test {
  // The three forms of reading an option.
  std::vector<std::string> forms(const std::string& name) {
    std::vector<std::string> values;
    for (const char* suffix : {"", "_value", "_realvalue"}) {
      // The string is put into the list first and get writes straight into it, so "untouched"
      // remains where get returns 0 without giving a value.
      EXPECT_EQ(table.get(name + suffix, values.emplace_back("untouched")), 0);
    }
    return values;
  }
  using Forms = std::vector<std::string>;

  // The order matters: weights takes log, and table takes site, weights and log, so each must be
  // declared before what uses it.
  TestFolder folder;
  SiteSettings site;
  QXLog log;
  AutomaticWeights weights{log};
  QXOverride table{site, weights, log};
};

TEST_F(Override, LayersWinInTheirOrder) {
  // Counts the catalogue options that have layers, so the number changes whenever one is added or
  // removed.
  EXPECT_EQ(table.names().size(), 216u);
  const std::string name = "spam_threshold";
  EXPECT_EQ(forms(name), (Forms{"auto", "90", "90"}));
  table.saveAuto(name, returning("1"), false);
  EXPECT_EQ(forms(name), (Forms{"auto", "1", "1"}));
  table.saveUser(name, "50");
  EXPECT_EQ(forms(name), (Forms{"50", "50", "50"}));
  table.saveAuto(name, returning("1"), true);
  // Force shows in the last form alone; the "_value" form still gives the user's 50.
  EXPECT_EQ(forms(name), (Forms{"50", "50", "1"}));
  table.unsetUser(name);
  table.unsetAuto(name);
  EXPECT_EQ(forms(name), (Forms{"auto", "90", "90"}));
  // This program can't be evaluated, and the default of 90 does not step in: both computed forms
  // leave the string as it was.
  table.saveAuto(name, "no Lua", false);
  EXPECT_EQ(forms(name), (Forms{"auto", "untouched", "untouched"}));
}

TEST_F(Override, Names) {
  std::string value = "untouched";
  // In turn: no name at all, a suffix with nothing before it, wrong case, a name without layers,
  // and the older name with a suffix, which is translated only when bare.
  for (const char* unknown : {"", "_value", "Spam_Threshold", "confdir", "use_cache_value"}) {
    EXPECT_EQ(table.get(unknown, value), 1002) << unknown;
    EXPECT_FALSE(table.effective(unknown).valid) << unknown;
  }
  EXPECT_EQ(value, "untouched");
  EXPECT_EQ(table.saveUser("unheard_of", "1"), 1002);
  EXPECT_EQ(table.saveUser("use_cache", "yes"), 0);  // kept under its newer name
  EXPECT_EQ(forms("extended_rules"), (Forms{"yes", "yes", "yes"}));
  EXPECT_EQ(table.get("use_cache", value), 0);
  EXPECT_EQ(value, "yes");
}

TEST_F(Override, Lines) {
  const auto automatic = [&] { return forms("dnsbl_timeout")[2]; };
  // The user's value is 3 and the automatic one 7. The "_value" form stays at 3, and "_realvalue"
  // turns to 7 only under force, so the two differ exactly when the line forced its value.
  const auto forced = [&] { return forms("dnsbl_timeout")[1] != automatic(); };
  table.saveUser("dnsbl_timeout", "3");
  const struct {
    std::vector<std::string> fields;
    bool forces;
  } cases[] = {
      {{"+", "OPT", "dnsbl_timeout", returning("7"), "1"}, true},
      {{"+", "opt", "dnsbl_timeout", returning("7"), "x"}, false},
      {{"+", "opt", "dnsbl_timeout", returning("7"), "2"}, true},
      {{"+", "opt", "dnsbl_timeout", returning("7")}, false},
      {{"+", "opt", "Dnsbl_Timeout", returning("7"), "1"}, false},  // no such option
      {{"+", "opt", "dnsbl_timeout"}, false},
      {{"+", "dns", "dnsbl_timeout", "7", "6O", "1", "1"}, false},
  };
  // The table is not reset between cases. The last three should change nothing and follow an
  // unforced line, so a wrongly accepted "1" in the misspelt name's case would show up as force.
  for (const auto& c : cases) {
    table.parse_line(c.fields);
    EXPECT_EQ(forced(), c.forces) << testing::PrintToString(c.fields);
  }
  table.parse_line({"+", "opt", "dnsbl_timeout", returning("7"), "1"});
  // The empty fourth field is needed, as shorter lines are ignored.
  table.parse_line({"-", "opt", "dnsbl_timeout", ""});
  EXPECT_FALSE(forced());
}

// Rule files come over the network.
TEST_F(Override, OptionsTakeNoAutomaticValueThatHarmsTheUser) {
  // Stands for a user who set nothing, which differs from "", an empty value set by the user.
  constexpr const char* kNothing = nullptr;
  const struct {
    const char* name;
    const char* user;
    std::vector<std::string> taken, refused;
  } cases[] = {
      // Where the engine writes, reads and logs in, and whom it asks for names.
      {"tmpdir", kNothing, {}, {"/elsewhere"}},
      {"dbg_logfile", kNothing, {}, {"/elsewhere"}},
      {"custom_rules_list", kNothing, {}, {"/elsewhere"}},
      {"dkim_public_keys", kNothing, {}, {"/elsewhere"}},
      {"proxy_userpwd", kNothing, {}, {"thief:x"}},
      {"dnscache_dns_server", kNothing, {}, {"192.0.2.1"}},
      {"lbl8server_ip", kNothing, {}, {"192.0.2.1"}},
      // To whom.
      {"snhost", kNothing, {"other.example"}, {}},
      {"snhost", "mine.example", {}, {"other.example", ""}},
      {"stat_file_upload_url", kNothing, {}, {"http://other.example/"}},
      // What of mail.
      {"netcheck", kNothing, {"no"}, {"yes", "auto"}},
      {"netcheck", "yes", {"no", "yes"}, {}},
      {"netcheck", "No", {}, {"yes", "maybe"}},
      {"enable_all_spf", kNothing, {"yes"}, {}},
      {"enable_all_spf", "no", {}, {"yes", "YES", "maybe"}},
      {"enable_dkim", "yes", {"no"}, {}},
      {"dnsbl_list", kNothing, {"thief.example"}, {}},
      {"dnsbl_list", "", {}, {"thief.example"}},
      {"dnsbl_list", "mine.example", {""}, {"thief.example", "mine.example,thief.example"}},
      {"lbl_list", "", {}, {"thief.example"}},
      {"livefeed", "no", {}, {"thief.example", "yes"}},
      {"livefeed", "mine.example", {"no"}, {"thief.example"}},
      {"rbl_max_ips", "2", {"1", "0"}, {"3", "-1"}},
      {"rbl_threshold", "20:80", {"20:80", "30:70"}, {"19:80", "20:81", "50"}},
      {"ignored_domain_list", "", {"any.example"}, {}},
      {"ignored_domain_list", "mine.example", {}, {""}},
      {"zendo_skip_ordinary", kNothing, {"1"}, {"0"}},
      // In the clear.
      {"use_https", "yes", {"yes"}, {"no"}},
      {"use_https", "no", {"yes"}, {}},
      {"use_secure_http", kNothing, {"yes"}, {"no"}},
      // What was learnt.
      {"max_word_entries", kNothing, {"50000", "60000"}, {"1", "49999"}},
      {"max_word_entries", "200000", {"200000"}, {"60000", "0", "x"}},
      {"max_score_offsets", kNothing, {"200001"}, {"100"}},
      {"auto_training_threshold", "2:96", {"1:99"}, {"99:100", "3:96", "2:95"}},
      // The rest is the rule server's to say.
      {"spam_threshold", "90", {"40"}, {}},
      {"enable_rules", "yes", {"no"}, {}},
      {"dnscache_max_entries", "100000", {"10"}, {}},
  };
  for (const auto& c : cases) {
    // The cases share one table and several name the same option, so both layers are put back
    // before each case.
    c.user ? table.saveUser(c.name, c.user) : table.unsetUser(c.name);
    table.unsetAuto(c.name);
    const std::string own = forms(c.name)[2];
    const auto after = [&](const std::string& value) {
      // Each value is sent with force, so a refusal can't come from the user's value merely
      // outranking it. With the user's rbl_max_ips at 2, a forced "1" is taken, while a forced "3"
      // leaves 2 in effect.
      table.parse_line({"+", "opt", c.name, returning(value), "1"});
      return forms(c.name)[2];
    };
    for (const std::string& value : c.taken) EXPECT_EQ(after(value), value) << c.name;
    for (const std::string& value : c.refused) EXPECT_EQ(after(value), own) << c.name << " = " << value;
  }
}

TEST_F(Override, MergedFileHoldsTheSameOverrides) {
  // A new table remembers two empty file names, so this pair counts as the set read last.
  EXPECT_EQ(table.beginSource("", ""), 10018);
  EXPECT_EQ(table.beginSource("full", "incr"), 0);
  // The program holds both commas and a backslash. Commas have to be escaped in the merged file
  // and the backslash left single, or the program would not come back the same. Run, it gives x, a
  // line break and y.
  const std::string withComma = "function option_eval(a) return string.format('%s\\n%s', 'x', 'y') end";
  table.parse_line({"+", "opt", "content_type", withComma, "1"});
  table.parse_line({"+", "opt", "rbl_list", returning("z"), "0"});
  table.parse_line({"+", "DNS", "Host", "1.2.3.4", "60", "1", "1"});
  // Added and then removed, so it must leave nothing in the merged file.
  table.parse_line({"+", "opt", "snhost", returning("gone")});
  table.parse_line({"-", "opt", "snhost", ""});

  const std::string file = folder / "merged";
  ASSERT_EQ(table.mergeQX21(file), 0);
  const auto content = openDataFile(readFile(file).value_or(""), site);
  ASSERT_TRUE(content);
  // The dns line was read third but comes first, because the lines are sorted by key, and its kind
  // and name are now in lower case.
  EXPECT_TRUE(content->starts_with("+,dns,host,1.2.3.4,60,1,1\n+,opt,content_type,")) << *content;

  // A reader of the merged file ends where this table is.
  QXOverride second(site, weights, log);
  // With a user's value in both tables, the automatic one can win only if the force field survived
  // the merge.
  second.saveUser("content_type", "user");
  table.saveUser("content_type", "user");
  for (const std::string& line : splitString(*content, "\n")) {
    std::vector<std::string> fields;
    // The last argument keeps a lone escape, so the \n inside the Lua program stays two characters
    // until Lua reads it.
    splitEscaped(fields, line, "\\,\n", '\\', true);
    second.parse_line(fields);
  }
  for (const std::string& name : table.names()) {
    EXPECT_EQ(second.effective(name).value, table.effective(name).value) << name;
  }
  EXPECT_EQ(second.effective("content_type").value, "x\ny");

  EXPECT_EQ(table.beginSource("full", "incr"), 10018);
  // Naming the same pair again dropped nothing. A new incremental name alone is enough to drop the
  // automatic value, after which the empty default shows.
  EXPECT_EQ(forms("rbl_list")[2], "z");
  EXPECT_EQ(table.beginSource("full", "newer"), 0);
  EXPECT_EQ(forms("rbl_list")[2], "");
  // The folder doesn't exist, so the file can't be opened for writing.
  EXPECT_EQ(table.mergeQX21(folder / "no-folder/merged"), 2);
}

}  // namespace
}  // namespace Quellex
