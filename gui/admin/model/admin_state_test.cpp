/*
 * Checks the start of the program and the rules on scanning, training and statistics that build on
 * its state. Most cases use the ModelTest fixture: they write settings, lists or registry values
 * first, call start(), and then look at the state, the files or the registry. The order matters,
 * since a start reads what was prepared and may change it. Several cases run in a loop on the same
 * files, so that a later round meets what an earlier one left.
 */
#include "gui/admin/model/admin_state.h"

#include "gmock/gmock.h"
#include "gui/admin/model/folder_scan.h"
#include "gui/admin/model/statistics.h"
#include "gui/admin/model/test_support.h"
#include "gui/common/reg_op.h"
#include "gui/common/scan_time.h"

namespace Quellex::admin {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using AdminStateTest = ModelTest;

TEST(StartFlags, NeedADashInAnyCase) {
  // "-HIDE" counts in spite of its case, but "/install" doesn't, for want of the dash.
  const StartFlags flags = ParseCommandLine(CommandLine("-HIDE /install x"));
  EXPECT_TRUE(flags.HideFlag);
  EXPECT_FALSE(flags.InstallFlag);
  EXPECT_TRUE(ParseCommandLine(CommandLine("-hide -install")).InstallFlag);
}

TEST_F(AdminStateTest, NeedsTheSettingsOrTheirTemplate) {
  EXPECT_FALSE(AdminState(user_).InitializeObjects());
  EXPECT_THAT(user_.texts, ElementsAre("Can not find default_quellex.conf"));

  // Only the template is written, not quellex.conf itself, and that is enough for a start. "loud"
  // isn't a number, so it has to be logged without making the start fail.
  write("conf/default_quellex.conf", "use_internal_rpc = yes\ndbg_verbose_level = loud\n");
  AdminState state(user_);
  EXPECT_TRUE(state.InitializeObjects());
  EXPECT_EQ(state.WebBase, "http://internal.quellex.invalid");
  EXPECT_THAT(read("console.txt"), HasSubstr("Main() : Error 13 : Type mismatch in dbg_verbose_level"));
}

TEST_F(AdminStateTest, MergesAFormerListOnce) {
  write("conf/approved_senders", "new@a\n");
  // The first round finds ".bak" free. The second has to use ".qxbak", and the third replaces the
  // ".qxbak" of the second.
  for (const auto& [entry, backup] : {std::pair("one@a", ".bak"), {"two@a", ".qxbak"}, {"zed@a", ".qxbak"}}) {
    write("conf/approvedsenders", entry);
    start();
    EXPECT_EQ(read("conf/approvedsenders"), "(missing)");
    EXPECT_EQ(read("conf/approvedsenders" + std::string(backup)), entry);
  }
  EXPECT_EQ(read("conf/approved_senders"), "new@a\r\none@a\r\ntwo@a\r\nzed@a\r\n");
}

TEST_F(AdminStateTest, TakesOverWhatTheInstallationLeft) {
  RegOp::product().Value("UsingOE", "1");
  start("oe_scan = no");
  EXPECT_EQ(stored("oe_scan"), "yes");
  EXPECT_TRUE(scansOnSchedule(*state_));
  EXPECT_TRUE(isEmpty(RegOp::product().Value("UsingOE")));

  // The first round stores RanOEWizard and clears the flag. The second finds the value stored and
  // leaves the flag set.
  for (const bool staysSet : {false, true}) {
    state_->InstallFlag = true;
    state_->CheckOEWizardFirstRun();
    EXPECT_EQ(state_->InstallFlag, staysSet);
  }
}

TEST_F(AdminStateTest, AScanIsDueAfterMoreMinutesThanItsInterval) {
  // Being at the end of a minute shows that whole minutes are compared: 3600 seconds later 60
  // minutes have passed, which isn't more than 60, while one second more reaches minute 61.
  constexpr std::time_t kLast = 1'700'000'039;  // the last second of a minute
  struct Case {
    std::string frequency, last;
    int secondsLater;
    bool due;
  };
  // An empty or unreadable time is due at once, and so is one that lies ahead of the clock. An
  // interval of 3600 minutes acts as one day: 86,400 seconds are 1440 minutes and not due, 86,401
  // reach minute 1441.
  const Case cases[] = {
      {"60", "", 0, true},
      {"60", "yesterday", 0, true},
      {"60", dateTimeText(kLast), -1, true},
      {"60", dateTimeText(kLast), 3600, false},
      {"60", dateTimeText(kLast), 3601, true},
      {"3600", dateTimeText(kLast), 86'400, false},
      {"3600", dateTimeText(kLast), 86'401, true},
  };
  for (const Case& c : cases) {
    start("oe_scan_frequency = " + c.frequency);
    RegOp::product().Value("LastOEScan", c.last);
    EXPECT_EQ(IsOEScanDue(*state_, kLast + c.secondsLater), c.due) << c.last << " " << c.secondsLater;
  }
}

TEST_F(AdminStateTest, OnlyANewerMailProgramIsScannedOnSchedule) {
  // This script takes the scanner's place and writes down its arguments, so the test sees whether
  // and how it was run.
  write("boxsweep", "#!/bin/sh\necho \"$@\" > scanned\n");
  std::filesystem::permissions(pathOf("boxsweep"), std::filesystem::perms::owner_all);
  RegOp mailProgram(RegOp::Root::HKEY_LOCAL_MACHINE, "Software\\Microsoft\\Outlook Express");
  for (const char* version : {"4,72", "6,0"}) {
    // In the second round this also proves that version 4 started no scan, as LastOEScan is still
    // empty.
    EXPECT_TRUE(isEmpty(RegOp::product().Value("LastOEScan")));
    mailProgram.Value("MediaVer", version);
    start();
    scanIfDue(*state_);
  }
  // The script runs as a process of its own, so its output has to be waited for.
  EXPECT_TRUE(platform::comesTrue([this] { return read("scanned") == "1\n"; }));
  EXPECT_FALSE(IsOEScanDue(*state_, std::time(nullptr)));
}

TEST_F(AdminStateTest, TrainingIsRoundedToTheEvenNeighbour) {
  // 12.5 goes down to 12, but 13.5 and 37.5 go up to 14 and 38. 2500 of 1000 is held at 100. A
  // minimum of 0 gives 0, and a missing or unreadable one acts like 100, so that 5 gives 5.
  for (const auto& [minimum, count, percent] : {std::tuple("1000", 125, 12),
                                                {"1000", 135, 14},
                                                {"1000", 2500, 100},
                                                {"8", 3, 38},
                                                {"0", 5, 0},
                                                {"", 5, 5},
                                                {"many", 5, 5}}) {
    start(std::string("min_training=") + minimum);
    EXPECT_EQ(trainingPercent(count, state_->ProxyConf), percent) << count << " of " << minimum;
  }
}

TEST_F(AdminStateTest, ResetClearsOnlyTheProxysCounters) {
  start("min_training=10");
  // One counter is stored as a number and one as text, and both must be read. 4 of the 10 needed
  // for training make the 40% that the reset must leave alone.
  RegOp::product().Value("ProxyProcessed", 7);
  RegOp::product().Value("ProxyCaught", "3");
  RegOp::product().Value("spam_training", 4);
  const auto values = [this] {
    std::vector<std::string> texts;
    for (const Figure& figure : statisticsFigures(GetTrainingCounts(), state_->ProxyConf))
      texts.push_back(figure.value);
    return texts;
  };
  EXPECT_THAT(values(), ElementsAre("7", "3", "0", "40%", "0%"));
  resetProxyCounters();
  EXPECT_THAT(values(), ElementsAre("0", "0", "0", "40%", "0%"));
}

}  // namespace
}  // namespace Quellex::admin
