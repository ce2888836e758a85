/*
 * Runs a RuleKeeper on real files in a temporary folder and checks when a load is due, what it
 * puts in force and which files remain. A test writes files or sets options, calls reload(), and
 * then looks at isDue(), the current copy or the folder. The fixture also plays the OptionEffects
 * of its option keeper, with empty functions, so no engine is needed.
 */
#include "engine/core/rule_keeper.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "engine/base/result.h"
#include "engine/base/test_folder.h"
#include "engine/options/option_keeper.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

const std::string kRule = ruleLine(101, 5, "a word that is long enough");

// The order of the fields matters: folder, site, log and settings must exist before options_ and
// keeper_, which refer to them. The patience of 20 ms keeps the test with a copy in use short.
class RuleKeeperTest : public testing::Test, protected OptionEffects {
 protected:
  std::string full(int set, int version) const {
    return folder_ / (rule_file_base(set) + ".full." + ruleVersion(version));
  }
  std::string incremental(int set, int version) const {
    return folder_ / (rule_file_base(set) + ".incr." + ruleVersion(version));
  }
  // The keeper sees the new value only after reloadOptions() has put it into settings_.
  void set(const std::string& name, const std::string& value) {
    options_.setOption(name, value);
    options_.reloadOptions();
  }
  int reload() { return keeper_.reload(folder_.path(), nullptr); }
  bool isDue() const { return keeper_.isDue(folder_.path()); }
  // Asks the overrides directly, so it shows what rule file 21 brought; empty when they set
  // nothing.
  std::string option(const std::string& name) const {
    std::string value;
    options_.overrides().get(name + "_realvalue", value);
    return value;
  }
  bool isListed(std::string_view text) const {
    const auto& expressions = keeper_.current()->urlExpressions;
    return std::ranges::any_of(expressions, [&](const QXRegex& links) { return links.matches(text); });
  }
  // A line that adds an option, whose value is what the small function returns.
  static std::string optionLine(const std::string& name, const std::string& value) {
    return "+,opt," + name + ",function option_eval(a) return \"" + value + "\" end,0\n";
  }

  TestFolder folder_;
  const SiteSettings site_{};
  QXLog log_;
  Published<EngineSettings> settings_;
  OptionKeeper options_{folder_.path(), site_, log_, settings_, *this};
  RuleKeeper keeper_{options_, settings_, site_, log_, 20ms};

 private:
  bool initialised() const override { return true; }
  void refresh(Service, const EngineSettings&) override {}
  void loadAddressLists() override {}
  void applyDerivedSettings(const EngineSettings&) override {}
};

TEST_F(RuleKeeperTest, ALoadIsDueWhenFilesChanged) {
  EXPECT_EQ(reload(), QX_OK);
  EXPECT_FALSE(isDue());
  writeRuleText(full(1, 1), kRule);
  // Replaces version 1, which the load then removes. That file is in the stamps taken before the
  // load but not in those after it, so it isn't expected later.
  writeRuleText(full(1, 2), kRule);
  EXPECT_TRUE(isDue());
  EXPECT_EQ(reload(),
            QX_OK);  // removes the older file, which is no reason to load again
  EXPECT_FALSE(fileExists(full(1, 1)));
  EXPECT_FALSE(isDue());
}

TEST_F(RuleKeeperTest, ATemporaryFolderThatFallsIntoOtherHandsIsLeft) {
  const std::string work = folder_ / "work";
  set("tmpdir", work);
  reload();
  EXPECT_FALSE(isDue());
  std::filesystem::remove_all(work);  // as some systems do with old ones
  EXPECT_TRUE(isDue());
  reload();
  EXPECT_FALSE(isDue());
  EXPECT_EQ(settings_.get()->folders.temporary, std::filesystem::canonical(work));

  // Now everybody may write to it, so it no longer passes as the engine's own. The load falls back
  // to the configuration folder, which never counts as lost.
  std::filesystem::permissions(work, std::filesystem::perms::all);
  EXPECT_TRUE(isDue());
  reload();
  EXPECT_FALSE(isDue());
  EXPECT_EQ(settings_.get()->folders.temporary, settings_.get()->folders.confdir);
}

TEST_F(RuleKeeperTest, ALoadThatFoundTheOnlyCopyInUseIsTriedAgain) {
  set("num_rule_copies", "1");
  writeRuleText(full(1, 1), kRule);
  // Plays a scoring in progress: while this is held, the only copy can't be vacated and the load
  // gives up after 20 ms.
  RuleSnapshot scoring = keeper_.current();
  EXPECT_EQ(reload(), QX_OK);
  EXPECT_EQ(keeper_.current(), scoring);
  EXPECT_TRUE(isDue());

  scoring.reset();
  EXPECT_EQ(reload(), QX_OK);
  EXPECT_EQ(keeper_.current()->ruleSet.rules.size(), 1u);
  EXPECT_FALSE(isDue());
}

TEST_F(RuleKeeperTest, AFileThatStaysUnreadableIsTriedLessAndLess) {
  writeRuleText(full(1, 1), kRule);
  // A folder under the name of a change file can't be read as one, so each load has to leave
  // something out.
  std::filesystem::create_directory(incremental(1, 2));
  EXPECT_EQ(reload(), QX_OK);
  EXPECT_TRUE(isDue());
  // The first failure asked for another load at once; this second one sets a pause of 30 s, so
  // nothing is due just after it.
  EXPECT_EQ(reload(), QX_OK);
  EXPECT_FALSE(isDue());
  writeRuleText(full(1, 3), kRule);  // other news don't wait
  EXPECT_TRUE(isDue());
}

TEST_F(RuleKeeperTest, NewWeightsOfRulesAreAReasonToLoad) {
  writeRuleText(full(1, 1), kRule);
  EXPECT_EQ(reload(), QX_OK);
  set("rule_weights", "101:9");
  EXPECT_TRUE(isDue());
  EXPECT_EQ(reload(), QX_OK);
  // The weight from the options replaces the rule's own score of 5.
  EXPECT_EQ(keeper_.current()->ruleSet.rules.find(101)->score, 9);
  EXPECT_FALSE(isDue());
}

// One that another program reads, or that is still on its way, must not be
// merged away.
TEST_F(RuleKeeperTest, OptionsAreMergedOnlyAfterAllFilesWereRead) {
  set("max_incr_size", "0");
  // With the limit at 0 a merge is due for changes of any size, so only the unreadable file can
  // hold it back.
  writeRuleData(full(21, 1), optionLine("spam_threshold", "81") + optionLine("max_phish_count", "7"));
  writeRuleData(incremental(21, 2), optionLine("spam_threshold", "82"));
  std::filesystem::rename(incremental(21, 2), folder_ / "away");
  std::filesystem::create_directory(incremental(21, 2));  // can't be read now
  EXPECT_EQ(reload(), QX_OK);
  EXPECT_TRUE(isDue());
  // No options were in force yet, so the full file is accepted without its changes.
  EXPECT_EQ(option("spam_threshold"), "81");  // better than nothing
  EXPECT_FALSE(fileExists(full(21, 2)));

  std::filesystem::remove(incremental(21, 2));
  std::filesystem::rename(folder_ / "away", incremental(21, 2));
  // The source was noted as read in part, so it counts as new although the full file is the same.
  // Now that all is readable, the merge goes ahead and the old full file is removed.
  EXPECT_EQ(reload(), QX_OK);
  EXPECT_EQ(option("spam_threshold"), "82");
  // This option stood only in the full file and must not get lost when the change is applied.
  EXPECT_EQ(settings_.get()->analysis.max_phish_count, 7);
  EXPECT_TRUE(fileExists(full(21, 2)));
  EXPECT_FALSE(fileExists(full(21, 1)));

  // What was merged gives the same options to the next engine.
  OptionKeeper other(folder_.path(), site_, log_, settings_, *this);
  // Starts without any overrides of its own, so it has to take them from the merged file.
  RuleKeeper next(other, settings_, site_, log_, 20ms);
  next.reload(folder_.path(), nullptr);
  EXPECT_EQ(settings_.get()->analysis.spam_threshold, 82);
}

TEST_F(RuleKeeperTest, AllKindsOfRuleFilesReachTheCopy) {
  set("enable_disk_mode", "yes");
  set("rule_weights", "101:0,102:-3");
  // Rule 104 has no line feed behind it and counts as cut off, which leaves three rules.
  writeRuleText(full(1, 1), ruleLine(101, 5) + ruleLine(102, 5) + ruleLine(103, 5) + "104\tbody\tcut");
  writeRuleText(full(2, 1), "1\tspam\\.example\nno link here\n2\tbad\\.example\r\n");
  // The second line takes one address out of the range of the first; the third runs backwards and
  // is skipped.
  writeRuleData(full(19, 1),
                "+,igip,3,167772160,167772415\n-,igip,3,167772161,"
                "167772161\n+,igip,1,9,8\n");
  EXPECT_EQ(reload(), QX_OK);
  const RuleSnapshot rules = keeper_.current();
  // A weight of 0 switches a rule off, while the negative one below is an ordinary score.
  EXPECT_FALSE(rules->ruleSet.rules.find(101)->active);
  EXPECT_EQ(rules->ruleSet.rules.find(102)->score, -3);
  EXPECT_EQ(rules->ruleSet.rules.size(), 3u);
  EXPECT_TRUE(isListed("see HTTP://www.BAD.example/"));
  EXPECT_FALSE(isListed("see http://www.good.example/"));
  EXPECT_EQ(rules->ipRanges.lookup(167772160), 3);
  EXPECT_EQ(rules->ipRanges.lookup(167772161), std::nullopt);
}

TEST_F(RuleKeeperTest, AListOfLinksMayBeLongAndHoldAFaultyLine) {
  std::string lines;
  // Link 1700 spoils any expression it is joined into. Halving first gives 0 to 1499 and 1500 to
  // 2999, and goes on until the faulty one stands alone.
  for (int i = 0; i < 3000; ++i)
    lines += i == 1700 ? "x\tfaulty(\n" : formatString("x\thost%d\\.of-a-long-list\\.example\n", i);
  writeRuleText(full(2, 1), lines);
  EXPECT_EQ(reload(), QX_OK);
  // The first and last link, and both neighbours of the faulty one.
  for (const int i : {0, 1699, 1701, 2999})
    EXPECT_TRUE(isListed(formatString("http://www.host%d.of-a-long-list.example/", i))) << i;
  // host300 is listed, but the dot that must follow it keeps it from matching here.
  EXPECT_FALSE(isListed("http://www.host3000.of-a-long-list.example/"));
}

}  // namespace
}  // namespace Quellex
