#include "gui/admin/model/settings_form.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include "gmock/gmock.h"
#include "gui/admin/model/test_support.h"

namespace Quellex::admin {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Pairs = std::vector<std::pair<std::string, std::string>>;
using SettingsFormTest = ModelTest;

std::string exampleFile() {
  std::string text;
  EXPECT_TRUE(platform::readFile(QUELLEX_SOURCE "/examples/conf/quellex.conf", text));
  return text;
}

TEST_F(SettingsFormTest, ShowsWhatTheFileSays) {
  struct Case {
    std::string file, control;
    Value value;
  };
  const Case cases[] = {
      {"", "NotificationUpgrades", {.on = true}},
      {"enable_upgrade_notification=No", "NotificationUpgrades", {}},
      {"", "StatShare", {.on = true}},
      {"enable_stat_file_upload_thread=yes", "StatShare", {.on = true}},
      {"enable_stat_file=yes\nenable_stat_file_upload_thread=no", "StatShare", {}},
      {"", "cmbRuleUpdFreq", {.on = true, .text = "3600"}},
      {"ruleupdate=0", "cmbRuleUpdFreq", {.text = "900"}},
      {"ruleupdate=604800", "cmbRuleUpdFreq", {.on = true, .text = "604800"}},
      {"livefeed=feed.quellex.invalid", "Netcheck", {.on = true}},
      {"livefeed=other.example", "Netcheck", {.on = true}},
      {"livefeed=YES", "Netcheck", {.on = true}},
      {"livefeed=off", "Netcheck", {}},
      {"spam_flag=70\nspam_flag_threshold=95", "txtMsgModThreshold", {.on = true, .text = "70"}},
      {"spam_flag=0\nspam_flag_threshold=95", "txtMsgModThreshold", {.text = "95"}},
      {"spam_subject=lots", "txtSubjModThreshold", {.text = "90"}},
      {"spam_subject=0.9", "txtSubjModThreshold", {.text = "90"}},
      {"scoring_timeout=", "txtMaxTimeoutSpamChk", {.on = true, .text = "5"}},
      {"scoring_timeout=7\nspam_timeout=0\nspam_timeout_value=9",
       "txtMaxTimeoutSpamChk",
       {.on = true, .text = "7"}},
      {"", "txtOEBlockFolderName", {.text = "Block"}},
      {"proxy_host=web.example", "txtProxyServer", {.text = "web.example"}},
      {"proxy_host=web.example:81:9", "txtProxyServer", {.text = "web.example", .second = "81"}},
      {"proxy_host=http://web.example:81/", "txtProxyServer", {.text = "web.example", .second = "81"}},
      {"proxy_userpwd=a:b:08", "txtProxyUsername", {.text = "a:b", .second = "p"}},
      {"rbl_threshold=5", "txtMinRBLThreshold", {.text = "1", .second = "99"}},
      {"enable_realtime_spf=no\nenable_all_spf=yes", "chkRealTimeSPF", {.on = true}},
      {"", "cmbVerboseLevel", {.text = "0"}},
      {"rbl_list=z.test\navailable_rbl_list=b.test, a.test",
       "lstRBLs",
       {.entries = {"a.test", "b.test", "z.test"}, .checked = {"z.test"}}},
  };
  for (const Case& c : cases) {
    start(c.file);
    EXPECT_TRUE(shown(c.control) == c.value) << c.control << " of " << c.file;
    EXPECT_FALSE(form_->ApplyEnabled());
  }
  EXPECT_EQ(stored("enable_spf"), "no");
  EXPECT_EQ(choiceIndex(settingOf("cmbRuleUpdFreq"), "7200"), 0u);
  EXPECT_EQ(choiceIndex(settingOf("cmbOEScanFrequency"), "45"), 2u);
}

// Each by the reader of the program that acts on it: a switch must not show Off for what is on.
TEST_F(SettingsFormTest, ReadsValuesAsTheProgramsDo) {
  std::vector<const Setting*> switches;
  for (const Setting& row : settingTable()) {
    const bool isYesNo = row.kind == &kSwitch || row.kind == &kCheckBox || row.kind == &kBothSwitch;
    if (isYesNo && !row.keys.empty()) switches.push_back(&row);
  }
  for (const auto& [value, on] : {std::pair("YES", true),
                                  {"Yes  # mine", true},
                                  {"\"yes\"", true},
                                  {" y", true},
                                  {"No", false},
                                  {"no # later", false},
                                  {"'n'", false}}) {
    std::string file = std::string("full_training_weight = ") + value + "\n";
    for (const Setting* row : switches) {
      for (const std::string_view key : row->keys) file += std::string(key) + " = " + value + "\n";
    }
    start(file);
    for (const Setting* row : switches)
      EXPECT_EQ(shown(row->control.name).on, on) << row->control.name << " = " << value;
    EXPECT_EQ(shown("lblTrainingWeight").text, on ? "yes" : "no") << value;
  }

  startWith(
      "listen_port = 1111  # mine\nspam_subject = 60  # mine\nspam_flag = \"70\"\nruleupdate=86400 s\n"
      "max_word_entries=500.000\nrbl_threshold= 5 : 95 # wide\noe_scan_frequency=60 "
      "minutes\n");
  EXPECT_EQ(shown("txtInPort").text, "1111");
  EXPECT_EQ(shown("txtSubjModThreshold"), (Value{.on = true, .text = "60"}));
  EXPECT_EQ(shown("txtMsgModThreshold"), (Value{.on = true, .text = "70"}));
  EXPECT_EQ(shown("cmbRuleUpdFreq"), (Value{.on = true, .text = "86400"}));
  EXPECT_EQ(shown("txtMaxWordEntries").text, "500");
  EXPECT_EQ(shown("txtMinRBLThreshold"), (Value{.text = "5", .second = "95"}));
  EXPECT_EQ(shown("cmbOEScanFrequency").text, "60");
  const std::string before = read("conf/quellex.conf");
  type("txtMinTraining", "30");
  ASSERT_TRUE(form_->SaveFormFields());
  EXPECT_THAT(read("conf/quellex.conf"), HasSubstr(before)) << "what was not edited stays as it was written";
}

TEST_F(SettingsFormTest, WritesWhatWasChanged) {
  struct Case {
    std::string control;
    Value value;
    Pairs written;
  };
  const Case cases[] = {
      {"txtInPort", {.text = "-8080.6"}, {{"listen_port", "8081"}}},
      {"cmbRuleUpdFreq", {.text = "86400"}, {{"ruleupdate", "0"}}},
      {"Netcheck", {.on = true}, {{"livefeed", "yes"}, {"netcheck", "no"}}},
      {"StatShare", {.on = true}, {{"enable_stat_file", "yes"}, {"enable_stat_file_upload_thread", "yes"}}},
      {"txtSubjModThreshold", {.text = "75"}, {{"spam_subject", "0"}, {"spam_subject_threshold", "75"}}},
      {"txtMsgModThreshold", {.on = true, .text = " "}, {{"spam_flag", "90"}, {"spam_flag_threshold", "90"}}},
      {"txtSubjModThreshold", {.on = true, .text = "-1"}, {{"spam_subject", "90"}}},
      {"txtMaxTimeoutSpamChk",
       {.on = true, .text = "0"},
       {{"spam_timeout", "5"}, {"spam_timeout_value", "5"}}},
      {"txtMaxTimeoutSpamChk", {.on = true, .text = "9"}, {{"spam_timeout", "9"}, {"scoring_timeout", "9"}}},
      {"txtMaxTimeoutSpamChk",
       {.text = "12"},
       {{"spam_timeout", "0"}, {"spam_timeout_value", "12"}, {"scoring_timeout", "0"}}},
      {"txtProxyServer", {.second = "80"}, {{"proxy_host", ":80"}}},
      {"txtProxyServer", {.text = "web.example:81"}, {{"proxy_host", "web.example:81"}}},
      {"txtProxyServer", {.text = "http://web.example/", .second = "81"}, {{"proxy_host", "web.example:81"}}},
      {"txtProxyUsername", {.text = "ann"}, {{"proxy_userpwd", "ann:"}}},
      {"txtMinRBLThreshold",
       {.text = "5", .second = "95"},
       {{"rbl_threshold", "5:95"}, {"dnsbl_threshold", "5:95"}}},
      {"chkSPFPolicy", {.on = true}, {{"enable_all_spf", "yes"}, {"enable_realtime_spf", "yes"}}},
      {"lblTrainingWeight", {.text = "no"}, {{"full_training_weight", "no"}}},
      {"lstApprovedIPs", {.entries = {"B", "a", "b"}}, {{"approved_ip_list", "a,B"}}},
      {"lstDnsbl",
       {.entries = {"b", "a"}, .checked = {"b"}},
       {{"dnsbl_list", "b"}, {"available_dnsbl_list", "a,b"}}},
  };
  for (const Case& c : cases) {
    startWith(exampleFile());
    form_->set(settingOf(c.control), c.value);
    EXPECT_TRUE(form_->SettingsChanged() && form_->SaveFormFields()) << c.control;
    for (const auto& [key, text] : c.written) EXPECT_EQ(stored(key), text) << key;
    EXPECT_FALSE(form_->ApplyEnabled());
  }
}

// The example is the installation's template, so it must have a line for every key that a save writes.
TEST_F(SettingsFormTest, ASaveLeavesTheExampleAsItIs) {
  start();
  const auto offered = [this] { return std::pair(shown("lstRBLs").entries, shown("lstDnsbl").entries); };
  const auto byDefault = offered();
  startWith(exampleFile());
  EXPECT_EQ(offered(), byDefault);
  ASSERT_TRUE(form_->SaveFormFields());
  EXPECT_EQ(read("conf/quellex.conf"), exampleFile());
  for (const Setting& row : settingTable()) {
    for (const std::string_view key : row.keys) EXPECT_NE(stored(key), "(missing)") << key;
  }
}

TEST_F(SettingsFormTest, KeepsWhatThePagesCannotShowAndWhatOthersWrite) {
  start(
      "ruleupdate=7200\nrestrict_to_me=yes\nlivefeed=other.example\nnetcheck=yes\nrbl_timeout=3\ndnsbl_"
      "timeout=1\nmin_training=\noe_block_folder=");
  type("txtMaxWordEntries", "7");
  write("conf/quellex.conf", "spam_flag = 33\nmax_word_entries = 1\n" + read("conf/quellex.conf"));
  ASSERT_TRUE(form_->SaveFormFields());
  for (const auto& [key, text] : Pairs{{"ruleupdate", "7200"},
                                       {"restrict_to_me", "yes"},
                                       {"livefeed", "other.example"},
                                       {"netcheck", "no"},
                                       {"dnsbl_timeout", "1"},
                                       {"oe_block_folder", "Block"},
                                       {"spam_flag", "33"},
                                       {"max_word_entries", "7"}}) {
    EXPECT_EQ(stored(key), text) << key;
  }
  EXPECT_EQ(shown("txtMsgModThreshold").text, "33");
}

TEST_F(SettingsFormTest, AnEditorsChangesOfAListStayAndElseTheUsersCount) {
  struct Case {
    std::string control, former;
    Value edited;
    std::string current;
    Pairs written;
  };
  const Case cases[] = {
      {"lstApprovedIPs",
       "approved_ip_list=Fell,gone,kept",
       {.entries = {"gone", "kept", "typed"}},
       "approved_ip_list=fell,kept,new",
       {{"approved_ip_list", "kept,new,typed"}}},
      {"lstApprovedIPs",
       "approved_ip_list=a",
       {.entries = {"a", "b"}},
       "approved_ip_list=",
       {{"approved_ip_list", "b"}}},
      {"lstApprovedIPs",
       "approved_ip_list=a",
       {.entries = {"mine"}},
       "approved_ip_list=theirs",
       {{"approved_ip_list", "mine,theirs"}}},
      {"lstRBLs",
       "rbl_list=a\navailable_rbl_list=a,b,c",
       {.entries = {"a", "b", "c"}, .checked = {"a", "b"}},
       "rbl_list=c,d\navailable_rbl_list=a,b,c,d",
       {{"rbl_list", "b,c,d"}, {"available_rbl_list", "a,b,c,d"}}},
      {"txtSubjModThreshold",
       "spam_subject=0\nspam_subject_threshold=90",
       {.on = true, .text = "90"},
       "spam_subject=0\nspam_subject_threshold=70",
       {{"spam_subject", "90"}}},
      {"cmbRuleUpdFreq",
       "ruleupdate=900",
       {.on = true, .text = "86400"},
       "ruleupdate=0",
       {{"ruleupdate", "86400"}}},
      {"txtProxyServer",
       "proxy_host=old.example:1",
       {.text = "mine.example", .second = "1"},
       "proxy_host=theirs.example:2",
       {{"proxy_host", "mine.example:1"}}},
  };
  for (const Case& c : cases) {
    start(c.former);
    form_->set(settingOf(c.control), c.edited);
    write("conf/quellex.conf", read("conf/quellex.conf") + "\n" + c.current + "\n");
    EXPECT_TRUE(form_->SaveFormFields());
    for (const auto& [key, text] : c.written) EXPECT_EQ(stored(key), text) << c.current;
  }
}

TEST_F(SettingsFormTest, TheIntervalOfUpdatesOutlastsTheirSwitch) {
  start("ruleupdate=86400");
  for (const bool on : {false, true}) {
    turn("cmbRuleUpdFreq", on);
    ASSERT_TRUE(form_->SaveFormFields());
  }
  EXPECT_EQ(stored("ruleupdate"), "86400");
}

TEST_F(SettingsFormTest, ClearingRealTimeSpfClearsThePolicy) {
  start("enable_realtime_spf=yes\nenable_all_spf=yes");
  turn("chkRealTimeSPF", false);
  EXPECT_FALSE(shown("chkSPFPolicy").on);
}

TEST_F(SettingsFormTest, RubbishInEveryKeyIsLoggedWithoutItsText) {
  std::string file;
  for (const Setting& row : settingTable()) {
    for (const std::string_view key : row.keys) file += std::string(key) + " = s3cret\n";
  }
  startWith(file);
  EXPECT_EQ(shown("txtMinAutoTrainingThreshold").second, "99");
  EXPECT_EQ(shown("cmbVerboseLevel").text, "0");
  EXPECT_THAT(read("console.txt"), HasSubstr("PopulateForm() Error 13 Type mismatch in proxy_userpwd"));
  EXPECT_THAT(read("console.txt"), Not(HasSubstr("s3cret")));
}

TEST_F(SettingsFormTest, RefusesTheFirstBadBoxAndKeepsTheEdits) {
  struct Case {
    std::string file;
    Pairs typed;
    std::string box, title, text;
  };
  const std::string number = "Please enter a numeric value.";
  const Case cases[] = {
      {"",
       {{"txtSubjModThreshold", "x"}, {"txtInPort", "abc"}},
       "txtInPort",
       "Inbound Listening Port",
       number},
      {"", {{"txtInPort", "1e10"}}, "txtInPort", "Inbound Listening Port", number},
      {"",
       {{"txtMsgModThreshold", "x"}, {"txtMaxTimeoutSpamChk", ""}},
       "txtMaxTimeoutSpamChk",
       "Maximum Timeout",
       number},
      {"",
       {{"txtSubjModThreshold", "x"}, {"txtMsgModThreshold", "0x10"}},
       "txtMsgModThreshold",
       "Spam Flagging Threshold",
       number},
      {"use_proxy_server=yes\nproxy_host=:http", {}, "txtProxyPort", "Proxy Port", number},
      {"use_proxy_server=yes", {}, "txtProxyServer", "Proxy Server", "Please enter your proxy server."},
      {"", {{"txtMaxRBLIPs", "many"}}, "txtMaxRBLIPs", "Tolvane Anti-Spam", number},
      {"", {{"txtMaxWordEntries", "500.000"}}, "txtMaxWordEntries", "Tolvane Anti-Spam", number},
      {"", {{"txtMinTraining", "1e6"}}, "txtMinTraining", "Tolvane Anti-Spam", number},
      {"", {{"txtSubjModThreshold", "0.9"}}, "txtSubjModThreshold", "Subject Modification Threshold", number},
      {"",
       {{"txtOEApproveFolderName", "BLOCK"}},
       "txtOEBlockFolderName",
       "",
       "Your Outlook Express block folder can not be the same as your approve folder."},
  };
  for (const Case& c : cases) {
    user_ = {};
    start(c.file);
    const std::string before = read("conf/quellex.conf");
    std::string_view refused;
    form_->refused = [&](SettingsForm::Field field) { refused = field.control().name; };
    for (const auto& [control, text] : c.typed) type(control, text);

    EXPECT_FALSE(form_->SaveFormFields());
    EXPECT_EQ(refused, c.box);
    EXPECT_THAT(user_.titles, ElementsAre(c.title));
    EXPECT_THAT(user_.texts, ElementsAre(c.text));
    EXPECT_EQ(read("conf/quellex.conf"), before);
    for (const auto& [control, text] : c.typed) EXPECT_EQ(shown(control).text, text);
  }
}

TEST_F(SettingsFormTest, AFailedSaveIsToldAndLeavesNoTraceAfterCancel) {
  start("min_training=20");
  type("txtMinTraining", "30");
  rlimit limit;
  ::getrlimit(RLIMIT_FSIZE, &limit);
  const rlimit full = {10, limit.rlim_max};
  ::signal(SIGXFSZ, SIG_IGN);
  ::setrlimit(RLIMIT_FSIZE, &full);
  const bool saved = form_->SaveFormFields();
  ::setrlimit(RLIMIT_FSIZE, &limit);

  EXPECT_FALSE(saved);
  EXPECT_THAT(user_.texts, ElementsAre(HasSubstr("quellex.conf: File too large")));
  EXPECT_TRUE(form_->ApplyEnabled());
  EXPECT_EQ(shown("txtMinTraining").text, "30");

  form_->dropEdits();
  ASSERT_TRUE(form_->SaveFormFields());
  EXPECT_EQ(stored("min_training"), "20");
}

TEST_F(SettingsFormTest, AKillDuringASaveLeavesTheOldFileOrTheNew) {
  startWith(exampleFile());
  std::vector<std::string> whole;
  for (const char* text : {"1", "22"}) {
    type("txtMinTraining", text);
    ASSERT_TRUE(form_->SaveFormFields());
    whole.push_back(read("conf/quellex.conf"));
  }
  for (int round = 0; round < 100; ++round) {
    const FileStamp before = file_stamp(pathOf("conf/quellex.conf"));
    platform::OtherProcess saver([this] {
      for (bool odd = false; true; odd = !odd) {
        type("txtMinTraining", odd ? "1" : "22");
        if (!form_->SaveFormFields()) return 1;
      }
    });
    ASSERT_TRUE(platform::comesTrue([&] { return file_stamp(pathOf("conf/quellex.conf")) != before; }));
    ::usleep(static_cast<unsigned>(round) * 37);
    saver.kill();
    ASSERT_THAT(whole, testing::Contains(read("conf/quellex.conf")));
  }
}

TEST_F(SettingsFormTest, TheWebProxyFollowsWhatIsSaved) {
  start("use_proxy_server=yes\nproxy_host=web.example:81");
  type("txtProxyUsername", "firm:ann");
  type("txtProxyUsername", "päss", true);
  EXPECT_EQ(form_->webProxy().ProxyUserName, "");
  ASSERT_TRUE(form_->SaveFormFields());
  EXPECT_TRUE(form_->webProxy().ProxyInUse);
  EXPECT_EQ(form_->webProxy().ProxyUserName + " " + form_->webProxy().ProxyPassword, "firm:ann päss");
  struct stat file;
  ::stat(pathOf("conf/quellex.conf").c_str(), &file);
  EXPECT_EQ(file.st_mode & 077, 0u);

  turn("ProxySupport", false);
  ASSERT_TRUE(form_->SaveFormFields());
  EXPECT_FALSE(form_->webProxy().ProxyInUse);
}

}  // namespace
}  // namespace Quellex::admin
