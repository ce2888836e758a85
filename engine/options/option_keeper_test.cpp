#include "engine/options/option_keeper.h"

#include <gtest/gtest.h>

#include <functional>

#include "engine/options/catalogue.h"
#include "engine/options/test_engine.h"

namespace Quellex {
namespace {

using Texts = std::vector<std::string>;
using Check = std::function<bool(const EngineSettings&)>;

std::string returning(const std::string& text) { return "function option_eval(a) return '" + text + "' end"; }

TEST(OptionKeeper, StartsFromTheFile) {
  const struct {
    const char* file;
    Check holds;
  } cases[] = {
      {"", [](auto& s) { return s.analysis.spam_threshold == 90 && s.onlyStored.dns_server_algo == 1; }},
      {"", [](auto& s) { return s.server.proxy_authtype.empty() && s.server.network_readonly; }},
      {"", [](auto& s) { return s.server.hostInUse == SiteSettings().ruleServer; }},
      {"snhost=h", [](auto& s) { return s.server.hostInUse == "h"; }},
      {"", [](auto& s) { return s.folders.temporary == s.folders.confdir; }},
      {"Spam_Threshold=50", [](auto& s) { return s.analysis.spam_threshold == 50; }},
      {"spam_threshold=150", [](auto& s) { return s.analysis.spam_threshold == 100; }},
      {"ham_threshold=-3", [](auto& s) { return s.analysis.ham_threshold == 0; }},
      {"ruleupdate=30", [](auto& s) { return s.server.ruleupdate == 60; }},
      {"ruleupdate=0", [](auto& s) { return s.server.ruleupdate == 0; }},
      {"ruleupdate=-5", [](auto& s) { return s.server.ruleupdate == -5; }},
      {"max_scoring_time=20000000", [](auto& s) { return s.analysis.max_scoring_time == 10'000'000; }},
      {"dbg_engine_disable=yes\nspam_timeout=9",
       [](auto& s) { return s.analysis.dbg_engine_disable && s.onlyStored.spam_timeout == 9; }},
      {"use_secure_http=yes\nuse_https=no", [](auto& s) { return !s.server.use_https; }},
      {"use_cache=yes", [](auto& s) { return s.rules.extended_rules; }},
      {"spam_threshold=auto\ndbg_logfile=auto",
       [](auto& s) { return s.analysis.spam_threshold == 90 && s.log.dbg_logfile == "stdout"; }},
      {"enable_rules=yes\nfull_training_weight=no\nenable_rule_training=yes",
       [](auto& s) { return !s.learning.enable_rule_training; }},
      {"enable_phrase_engine=NO",
       [](auto& s) { return !s.kits.phraseEngine && s.kits.enable_phrase_engine == "no"; }},
      {"rbl_threshold=5:95",
       [](auto& s) {
         return s.blockLists.rbl_threshold == ScoreWindow{5, 95};
       }},
      {"rbl_threshold=5",
       [](auto& s) {
         return s.blockLists.rbl_threshold == ScoreWindow{1, 99};
       }},
      {"track_rule_performance=Read-Only",
       [](auto& s) { return s.rules.track_rule_performance == Access::readOnly; }},
  };
  for (const auto& c : cases) EXPECT_TRUE(c.holds(*TestEngine(c.file).settings())) << c.file;
}

TEST(OptionKeeper, AnswersAndValuesBeforeInitialisation) {
  const struct {
    const char* name;
    const char* value;
    int result;
    Check holds;
  } cases[] = {
      {"enable_spf", "NO", 0, [](auto& s) { return !s.sender.enable_spf; }},
      {"enable_spf", "no ", 1003, [](auto& s) { return s.sender.enable_spf; }},
      {"enable_dkim", "maybe", 1003, [](auto& s) { return s.sender.enable_dkim; }},  // its fallback is yes
      {"enable_status_upload", "off", 1003, [](auto& s) { return s.statistics.enable_status_upload; }},
      {"low_speed_time", "", 1003, [](auto& s) { return s.server.low_speed_time == 1; }},
      {"ruleupdate", "0", 0, [](auto& s) { return s.server.ruleupdate == 0; }},
      {"ruleupdate", "30", 1003, [](auto& s) { return s.server.ruleupdate == 60; }},
      {"ruleupdate", "", 1003, [](auto& s) { return s.server.ruleupdate == 3600; }},
      {"ruleupdate", "abc", 0, [](auto& s) { return s.server.ruleupdate == 0; }},
      {"spam_threshold", "150", 0, [](auto& s) { return s.analysis.spam_threshold == 100; }},
      {"spam_threshold", "-5", 1003, [](auto& s) { return s.analysis.spam_threshold == 0; }},
      {"ham_threshold_offset_1", "2000", 1003,
       [](auto& s) { return s.analysis.ham_threshold_offset_1 == 1000; }},
      {"spf_helo_fail_weight", "7", 0,
       [](auto& s) { return s.sender.spfHeloWeights.fail == 7 && s.sender.spfWeights.fail == 10; }},
      {"rbl_threshold", "5:120", 0,
       [](auto& s) {
         return s.blockLists.rbl_threshold == ScoreWindow{5, 100};
       }},
      {"rbl_threshold", "120:20:7", 0,
       [](auto& s) {
         return s.blockLists.rbl_threshold == ScoreWindow{120, 20};
       }},
      {"auto_training_threshold", "-5000:5000", 0,
       [](auto& s) {
         return s.learning.auto_training_threshold == ScoreWindow{-1000, 1000};
       }},
      {"netcheck", " Yes ", 0, [](auto& s) { return s.server.networkChecks && s.server.netcheck == "yes"; }},
      {"livefeed", "Yes", 0, [](auto& s) { return s.blockLists.livefeed == SiteSettings().liveFeed; }},
      {"livefeed", "off", 0, [](auto& s) { return s.blockLists.livefeed == "no"; }},
      {"livefeed", "feed.example", 0, [](auto& s) { return s.blockLists.livefeed == "feed.example"; }},
      {"zendo_scanner_count", "1000000", 0, [](auto& s) { return s.kits.zendo_scanner_count == 1000; }},
      {"spamcompiler_version", "5.2.1", 0, [](auto& s) { return s.kits.phraseEngine; }},
      {"spamcompiler_version", "6.0", 0, [](auto& s) { return !s.kits.phraseEngine; }},
      {"rule_weights", "12:5,13,14:-2,7:", 0,
       [](auto& s) {
         return s.rules.ruleWeights == std::map<int, int>{{7, 0}, {12, 5}, {14, -2}};
       }},
      {"home_country_list", " DE,fr ,,IT", 0,
       [](auto& s) {
         return s.analysis.homeCountries == Texts{"us", "de", "fr", "it"};
       }},
      {"home_language_list", "en,ENG, spa", 0,
       [](auto& s) {
         return s.analysis.homeLanguages == Texts{"en", "en", "es", "la"};
       }},
      {"home_language_list", "fr,ger,deu,sco", 0,
       [](auto& s) {
         return s.analysis.homeLanguages == Texts{"fr", "de", "de", "sco", "la"};
       }},
      {"home_language_list", "en,xx", 0, [](auto& s) { return s.analysis.homeLanguages.empty(); }},
      {"home_language_list", " ,", 0, [](auto& s) { return s.analysis.homeLanguages == Texts{"la"}; }},
      {"blocked_charset_list", "Windows-1251:80, koi8-r,big5:x", 0,
       [](auto& s) {
         return s.analysis.blockedCharsets ==
                std::map<std::string, int>{{"windows-1251", 80}, {"koi8-r", 100}, {"big5", 100}};
       }},
      {"ignored_stat_file_tokens", "Raw, x", 0, [](auto& s) { return s.statistics.rawTokens; }},
      {"tmpdir", "/dev/null/t", 0, [](auto& s) { return s.folders.temporary == s.folders.confdir; }},
      {"approved_url_list", "u", 1002, [](auto& s) { return s.onlyStored.approved_url_list == "u"; }},
      {"auto_config", "nonsense", 0, [](auto&) { return true; }},
      {"spam_timeout", "5", 1002, [](auto&) { return true; }},  // read from the file only
      {"ruletraining_totalham", "5", 1002, [](auto&) { return true; }},
      {"spam_threshold ", "5", 1002, [](auto& s) { return s.analysis.spam_threshold == 90; }},
      {"", "5", 1002, [](auto&) { return true; }},
  };
  for (const auto& c : cases) {
    TestEngine engine;
    EXPECT_EQ(engine.options.setOption(c.name, c.value), c.result) << c.name << '=' << c.value;
    EXPECT_TRUE(c.holds(*engine.settings())) << c.name << '=' << c.value;
  }
}

TEST(OptionKeeper, NegativeSizesAndCountsMeanTheDefault) {
  TestEngine engine;
  EXPECT_EQ(engine.options.setOption("message_scansize", "-1"), 0);
  EXPECT_EQ(engine.options.setOption("dnscache_max_entries", "-7"), 0);
  EXPECT_EQ(engine.get("message_scansize"), "-1");
  EXPECT_EQ(engine.settings()->analysis.message_scansize, 20000);
  EXPECT_EQ(engine.settings()->dns.dnscache_max_entries, 100000);
}

// The default would cut what was learnt under a higher limit.
TEST(OptionKeeper, ANegativeLimitOfWordsIsNotTheDefault) {
  TestEngine engine;
  EXPECT_EQ(engine.options.setOption("max_word_entries", "-5"), 0);
  engine.initialise();
  EXPECT_EQ(engine.settings()->learning.max_word_entries, -5);
}

TEST(OptionKeeper, ReadsIntoTheCallersBuffer) {
  TestEngine engine;
  ASSERT_EQ(engine.options.setOption("LIVEFEED", "Feed"), 0);
  char buffer[5] = {};
  const struct {
    const char* name;
    char* buffer;
    uint32_t length;
    int result;
    uint32_t lengthAfter;
  } cases[] = {
      {"livefeed", buffer, 4, 1004, 5}, {"livefeed", nullptr, 0, 1004, 5}, {"livefeed", nullptr, 5, 1003, 5},
      {"LiveFeed", buffer, 5, 0, 5},    {"unknown", buffer, 3, 1002, 3},   {"", buffer, 3, 1002, 3},
  };
  for (const auto& c : cases) {
    uint32_t length = c.length;
    EXPECT_EQ(engine.options.getOption(c.name, c.buffer, &length), c.result) << c.name << c.length;
    EXPECT_EQ(length, c.lengthAfter) << c.name << c.length;
  }
  EXPECT_STREQ(buffer, "Feed");
  EXPECT_EQ(engine.options.getOption("livefeed", buffer, nullptr), 1002);
}

TEST(OptionKeeper, InitialisationAppliesEveryOption) {
  TestEngine engine("spam_threshold=80\nnetcheck=yes\nauto_config=lowend_desktop\nhome_language_list=es");
  engine.initialise();
  for (const Option& option : optionCatalogue()) {
    if (!option.hasLayers() || option.name == "num_rule_copies") continue;
    std::string user;
    engine.options.overrides().get(option.name, user);
    if (user == "auto") user = option.defaultValue(engine.site);
    EXPECT_EQ(engine.get(std::string(option.name) + "_realvalue"), user);
  }
  const auto settings = engine.settings();
  EXPECT_EQ(settings->analysis.spam_threshold, 80);
  EXPECT_TRUE(settings->server.networkChecks);
  EXPECT_EQ(settings->analysis.homeLanguages, (Texts{"es", "la"}));
  EXPECT_EQ(settings->onlyStored.dns_server_algo, 2);  // was 1 at construction
  EXPECT_EQ(settings->rules.num_rule_copies, 1);
  EXPECT_EQ(settings->blockLists.sbl_mode, 1);
}

TEST(OptionKeeper, AYesOrNoOfTheFileIsReadAsByTheOtherPrograms) {
  TestEngine engine("enable_spf=No  # mine\nenable_dkim=Y\nenable_rules=off");
  engine.initialise();
  const auto settings = engine.settings();
  EXPECT_FALSE(settings->sender.enable_spf);
  EXPECT_TRUE(settings->sender.enable_dkim);
  EXPECT_TRUE(settings->rules.enable_rules);  // no yes and no no: its default
}

TEST(OptionKeeper, EitherNameOfAnOptionCounts) {
  for (const char* name : {"use_https", "use_secure_http"}) {
    TestEngine engine(std::string(name) + "=yes");
    engine.initialise();
    EXPECT_TRUE(engine.settings()->server.use_https) << name;
  }
  TestEngine engine("use_cache=yes");
  EXPECT_EQ(engine.options.setOption("use_cache", "auto"), 0);
  EXPECT_EQ(engine.get("extended_rules"), "auto");
  EXPECT_FALSE(engine.settings()->rules.extended_rules);
}

TEST(OptionKeeper, AForcedValueBeatsTheUsersUnderEitherName) {
  for (const char* forced : {"use_https", "use_secure_http"}) {
    for (const char* own : {"use_https", "use_secure_http"}) {
      TestEngine engine(std::string(own) + "=no");
      engine.initialise();
      engine.options.overrides().parse_line({"+", "opt", forced, returning("yes"), "1"});
      engine.options.reload();
      EXPECT_TRUE(engine.settings()->server.use_https) << forced << " against " << own;
      engine.options.setOption(own, "no");  // as after every edit of the file
      engine.options.reloadOptions();
      EXPECT_TRUE(engine.settings()->server.use_https) << forced << " against " << own << " after an edit";
    }
  }
}

TEST(OptionKeeper, AForcedValueHoldsAgainstARejectedOne) {
  const auto yesNo = [](bool value) { return std::string(value ? "yes" : "no"); };
  struct Case {
    std::string name, forced;
    std::vector<std::string> rejected;
    std::function<std::string(const EngineSettings&)> inForce;
  };
  const Case cases[] = {
      {"spam_threshold", "40", {"-3"}, [](auto& s) { return std::to_string(s.analysis.spam_threshold); }},
      {"ham_threshold_offset_1",
       "40",
       {"2000", "-2000"},
       [](auto& s) { return std::to_string(s.analysis.ham_threshold_offset_1); }},
      {"enable_spf", "no", {"maybe", ""}, [&](auto& s) { return yesNo(s.sender.enable_spf); }},
      {"use_https", "yes", {"1"}, [&](auto& s) { return yesNo(s.server.use_https); }},
      {"use_cache", "yes", {"on"}, [&](auto& s) { return yesNo(s.rules.extended_rules); }},
  };
  TestEngine engine;
  engine.initialise();
  for (const Case& c : cases) {
    const std::string stored(QXOverride::storedName(c.name));
    engine.options.overrides().parse_line({"+", "opt", stored, returning(c.forced), "1"});
  }
  engine.options.reload();
  for (const Case& c : cases) {
    for (const std::string& text : c.rejected)
      EXPECT_EQ(engine.options.setOption(c.name, text), 1003) << c.name;
  }
  for (int reloads = 0; reloads < 2; ++reloads) {
    engine.options.reloadOptions();
    for (const Case& c : cases) EXPECT_EQ(c.inForce(*engine.settings()), c.forced) << c.name;
  }
}

TEST(OptionKeeper, InitialisedAgainItKeepsWhatTheRuleFilesSay) {
  TestEngine engine;
  engine.initialise();
  EXPECT_EQ(engine.get("num_rule_copies_realvalue"), "2");
  engine.options.overrides().beginSource("full", "");
  engine.options.overrides().parse_line({"+", "opt", "num_rule_copies", returning("1")});
  engine.initialise();
  EXPECT_EQ(engine.settings()->rules.num_rule_copies, 1);
}

TEST(OptionKeeper, TheInternalRuleServerStandsInWhereTheSiteHasOne) {
  TestEngine engine("use_internal_rpc=yes");
  EXPECT_EQ(engine.settings()->server.hostInUse, engine.site.ruleServer);
  engine.site.internalRuleServer = "inside.example";
  engine.initialise();
  EXPECT_EQ(engine.settings()->server.hostInUse, "inside.example");
  EXPECT_EQ(engine.options.setOption("use_internal_rpc", "no"), 1002);  // only the file can
  engine.options.setOption("snhost", "rules.example");
  engine.options.reloadOptions();
  EXPECT_EQ(engine.settings()->server.hostInUse, "rules.example");
}

TEST(OptionKeeper, RuleTrainingFollowsWithTheFirstReload) {
  TestEngine engine;
  engine.initialise();
  for (const bool on : {true, false}) {
    engine.options.setOption("enable_rules", "yes");
    engine.options.setOption("full_training_weight", on ? "yes" : "no");
    engine.options.reloadOptions();
    EXPECT_EQ(engine.settings()->learning.enable_rule_training, on);
  }
}

TEST(OptionKeeper, TheStatisticsHearOnceThatTheyAreRaw) {
  TestEngine engine;
  engine.initialise();
  engine.options.setOption("ignored_stat_file_tokens", "raw");
  EXPECT_EQ(engine.requests(Service::newMessageStatistics), 1);
  engine.options.reload();
  EXPECT_EQ(engine.requests(Service::newMessageStatistics), 1);
}

TEST(OptionKeeper, LaterValuesWaitForTheReload) {
  TestEngine engine;
  engine.initialise();
  EXPECT_EQ(engine.options.setOption("spam_threshold", "70"), 0);
  EXPECT_EQ(engine.options.setOption("pcre_match_limit", "-2"), 1003);
  EXPECT_EQ(engine.options.setOption("blocked_code_pages", "1251, 1252"), 0);
  EXPECT_EQ(engine.options.setOption("snhost", "rules.example"), 0);
  EXPECT_EQ(engine.get("spam_threshold"), "70");
  EXPECT_EQ(engine.get("pcre_match_limit"), "auto");  // a clamped value is not recorded
  EXPECT_EQ(engine.settings()->analysis.spam_threshold, 90);
  EXPECT_EQ(engine.settings()->analysis.blocked_code_pages.items, (Texts{"1251", "1252"}));  // at once
  EXPECT_EQ(engine.requests(Service::ruleServerHost), 0);

  // The debug file speaks last, and its values count with this reload.
  ASSERT_TRUE(writeStringToFile("ham_threshold=7\nmin_training=3", engine.folder / "quellex_dbg.conf"));
  engine.options.setOption("ham_threshold", "5");
  EXPECT_EQ(engine.options.reloadOptions(), 0);
  EXPECT_EQ(engine.settings()->analysis.spam_threshold, 70);
  EXPECT_EQ(engine.settings()->rules.pcre_match_limit, 100'000);  // there is always a limit
  EXPECT_EQ(engine.settings()->analysis.ham_threshold, 7);
  EXPECT_EQ(engine.settings()->learning.min_training, 3);
  EXPECT_EQ(engine.requests(Service::ruleServerHost), 1);

  // "auto" returns to the layer below.
  EXPECT_EQ(engine.options.setOption("spam_threshold", "auto"), 0);
  EXPECT_EQ(engine.get("spam_threshold"), "auto");
  engine.options.reloadOptions();
  EXPECT_EQ(engine.settings()->analysis.spam_threshold, 90);
}

TEST(OptionKeeper, AutomaticValuesReachTheEngine) {
  TestEngine engine;
  engine.initialise();
  auto& overrides = engine.options.overrides();
  overrides.beginSource("full", "");
  engine.options.setOption("spam_threshold", "60");
  overrides.parse_line({"+", "opt", "spam_threshold", returning("40"), "1"});
  overrides.parse_line(
      {"+", "opt", "min_training", "function option_eval(a) return a.opt_ham_threshold + 1 end"});
  overrides.parse_line({"+", "opt", "sntimeout", "broken"});
  engine.options.reload();
  EXPECT_EQ(engine.settings()->analysis.spam_threshold, 40);
  engine.options.setOption("spam_threshold", "70");  // can't beat a forced value later either
  engine.options.reloadOptions();
  EXPECT_EQ(engine.settings()->analysis.spam_threshold, 40);
  EXPECT_EQ(engine.settings()->learning.min_training, 1);
  EXPECT_EQ(engine.settings()->server.sntimeout, 5);
  // What can't be computed keeps the value that the engine has.
  EXPECT_EQ(engine.options.setOption("sntimeout", "auto"), 0);
  engine.options.reloadOptions();
  EXPECT_EQ(engine.settings()->server.sntimeout, 5);
}

TEST(OptionKeeper, PassesKeepTheProductIdAndTheStatistics) {
  TestEngine engine;
  engine.initialise();
  engine.options.change([](EngineSettings& settings) { settings.server.productid = "installation"; });
  engine.options.reload();
  EXPECT_EQ(engine.settings()->server.productid, "installation");
  EXPECT_EQ(engine.requests(Service::newMessageStatistics), 0);

  for (const auto& [value, requests] : {std::pair{"no", 0}, {"yes", 1}, {"yes", 1}}) {
    engine.options.setOption("enable_spamcompiler_v5", value);
    engine.options.reload();
    EXPECT_EQ(engine.requests(Service::newMessageStatistics), requests) << value;
  }
}

TEST(OptionKeeper, LogLevelAndTarget) {
  const struct {
    const char* file;
    int atStart;
    int afterwards;
  } cases[] = {
      {"verbose=yes", 5, 5}, {"verbose=yes\ndbg_verbose_level=2", 2, 5}, {"dbg_verbose_level=9", 9, 9}};
  for (const auto& c : cases) {
    TestEngine engine(std::string(c.file) + "\ndbg_logfile=log");
    EXPECT_EQ(engine.log.verboseLevel(), c.atStart) << c.file;
    engine.initialise();
    EXPECT_EQ(engine.log.verboseLevel(), c.afterwards) << c.file;
    engine.options.setOption("dbg_logfile", "other");  // at once
    engine.options.setOption("livefeed", "x");
    EXPECT_NE(readFile(engine.folder / "other").value_or("").find("livefeed => x"), std::string::npos);
  }
}

TEST(OptionKeeper, ReportsWhatBothFilesHaveWrong) {
  TestEngine engine("dbg_logfile=log\ndbg_verbose_level=5\nstrange=1\nno sign");
  ASSERT_TRUE(writeStringToFile("stranger=1", engine.folder / "quellex_dbg.conf"));
  engine.initialise();
  for (const char* text :
       {"unrecognized option: strange\n", "unrecognized option: stranger\n", "syntax: no sign\n"}) {
    EXPECT_NE(engine.logged().find(text), std::string::npos) << text;
  }
}

TEST(OptionKeeper, OptionLogExplainsEveryValueButThePassword) {
  TestEngine engine(
      "dbg_logfile=log\ndbg_verbose_level=20\nproxy_userpwd=me:secret\nproxy_password=secret\n"
      "proxy_host=http://me:secret@proxy.example\nham_threshold=3");
  engine.options.overrides().parse_line({"+", "opt", "lbl_list", returning("x"), "1"});
  engine.options.overrides().parse_line(
      {"+", "opt", "snhost", "function option_eval(a) return a.opt_proxy_userpwd or 'unseen' end"});
  engine.initialise();
  engine.options.setOption("Proxy_UserPwd", "me:secret");
  engine.options.setOption("Proxy_Host", "me:secret@proxy.example:3128");
  engine.options.reloadOptions();

  const std::string optionLog = readFile(engine.folder / "qxopt.tmp").value_or("");
  for (const char* line :
       {"--ham_threshold-- --3-- --user--\n", "--lbl_list-- --x-- --force--\n",
        "--num_rule_copies-- --2-- --auto--\n", "--spam_threshold-- --90-- --default--\n"}) {
    EXPECT_NE(optionLog.find(line), std::string::npos) << line;
  }
  EXPECT_EQ(std::count(optionLog.begin(), optionLog.end(), '\n'), 214);
  EXPECT_EQ((optionLog + engine.logged()).find("secret"), std::string::npos);
  EXPECT_EQ(engine.settings()->server.hostInUse, "unseen");
  EXPECT_EQ(engine.settings()->server.proxy_userpwd, "me:secret");
}

}  // namespace
}  // namespace Quellex
