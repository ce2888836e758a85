/*
 * Runs whole engines on temporary folders and checks which rules are in force, and what the calls
 * answer, after files or options have changed. Most rule files give rules 101 to 103 one common
 * score, so the scores read back tell which file they came from. Settings files are written before
 * the engine that reads them is constructed. Where no reload is called, a test waits for the
 * engine's background work to pick up the change.
 */
#include "engine/core/engine.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>

#include "engine/base/result.h"
#include "engine/base/test_folder.h"
#include "engine/message/message.h"
#include "engine/update/test_rule_files.h"
#include "platform/test_support.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

// The names sort by time, and the tests rely on a later version replacing an earlier one.
const std::string kMonday = "2026.12.14.07.21.42";
const std::string kTuesday = "2026.12.15.07.21.42";
const std::string kWednesday = "2026.12.16.07.21.42";

// Three rules whose score tells which file they came from.
std::string ruleLines(int points) {
  return ruleLine(101, points) + ruleLine(102, points) + ruleLine(103, points);
}

class EngineTest : public testing::Test {
 protected:
  std::string full(int set, const std::string& version) const {
    return folder_ / (rule_file_base(set) + ".full." + version);
  }
  // Holds changes to a full file, not a whole set: lines starting with - remove a rule and lines
  // starting with + bring one.
  std::string incremental(int set, const std::string& version) const {
    return folder_ / (rule_file_base(set) + ".incr." + version);
  }

  // Scores of the rules in force, 0 for a missing one.
  static std::vector<int> scores(const QXEngine& engine) {
    const RuleSnapshot rules = engine.rules();  // the background may replace them meanwhile
    std::vector<int> scores;
    for (int id : {101, 102, 103}) {
      const QXRule* rule = rules->ruleSet.rules.find(id);
      scores.push_back(rule ? static_cast<int>(rule->score) : 0);
    }
    return scores;
  }
  // Stays empty unless the test names this file as dbg_logfile in quellex.conf.
  std::string log() const { return readFile(folder_ / "log").value_or(""); }

  TestFolder folder_;
};

TEST_F(EngineTest, RulesThatWereGoodOnceStayUntilBetterOnesCome) {
  // A retrieval in the background would keep a plain copy of the full file, and none would be missing.
  std::ofstream(folder_ / "quellex.conf") << "dbg_logfile=log\ndbg_verbose_level=5\nruleupdate=0\n";
  writeRuleText(full(1, kMonday), ruleLines(10));
  QXEngine engine(folder_.path());
  ASSERT_EQ(engine.initialize(), QX_OK);
  ASSERT_THAT(scores(engine), testing::ElementsAre(10, 10, 10));

  // The cases run in this order on one engine and one folder, each starting from the files the
  // last one left. "changes" needs Tuesday's full file from the case before it: 101 is removed,
  // 102 becomes 30 and 103 keeps its 20, hence 0, 30, 20.
  const struct {
    const char* what;
    std::function<void()> change;
    std::vector<int> scores;
  } cases[] = {
      {"a cut file",
       [&] { std::ofstream(full(1, kTuesday)) << readFile(full(1, kMonday))->substr(0, 50); },
       {10, 10, 10}},
      {"a damaged file",
       [&] { std::ofstream(full(1, kTuesday)) << *readFile(full(1, kMonday)) << "0"; },
       {10, 10, 10}},
      {"no file at all", [&] { std::filesystem::remove(full(1, kMonday)); }, {10, 10, 10}},
      {"a new file", [&] { writeRuleText(full(1, kTuesday), ruleLines(20)); }, {20, 20, 20}},
      {"changes",
       [&] { writeRuleData(incremental(1, kWednesday), "-,rule,101\n+,rule," + ruleLine(102, 30)); },
       {0, 30, 20}},
      {"a plain file only",
       [&] {
         // With both versioned files gone, only the plain file can supply the score of 40.
         std::filesystem::remove(full(1, kTuesday));
         std::filesystem::remove(incremental(1, kWednesday));
         writeRuleText(folder_ / "qx1.bin", ruleLines(40));
       },
       {40, 40, 40}},
  };
  for (const auto& test : cases) {
    test.change();
    // The reload reports success even where the new file was unusable and the old rules stayed.
    EXPECT_EQ(engine.reloadRules(folder_.path()), QX_OK) << test.what;
    EXPECT_EQ(scores(engine), test.scores) << test.what;
  }
  // The scores alone would look the same if the bad files had not been noticed, so the log has to
  // show that they were.
  EXPECT_THAT(log(), testing::HasSubstr("failed validation.  Removing"));
  EXPECT_THAT(log(), testing::HasSubstr("Rule file 1 is missing or not whole, version " + kMonday +
                                        " stays in force"));
}

TEST_F(EngineTest, RuleFilesOutliveASlipInTheSiteSettings) {
  // The folder's settings hold the slip, while the rule file below is written with the value that
  // was meant. The engine therefore cannot use the file, but must report that and leave it in
  // place.
  std::ofstream(folder_ / "site.conf") << "text_scramble = 7\n";
  const std::string file = full(1, kMonday);
  SiteSettings meant;
  meant.textScramble = 0x07;
  writeRuleText(file, ruleLines(10), meant);
  // Set back by a day, so that the file cannot owe its survival to being new.
  std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - 24h);
  QXEngine engine(folder_.path());
  EXPECT_EQ(engine.initialize(), QX_ERR_DIRECTORY);
  EXPECT_EQ(engine.reloadRules(folder_.path()), QX_ERR_DIRECTORY);
  EXPECT_TRUE(fileExists(file));
}

TEST_F(EngineTest, RuleFilesAreLoadedAsTheyArrive) {
  std::ofstream(folder_ / "quellex.conf") << "delay_bg_thread=no\n";
  QXEngine engine(folder_.path());
  // Neither engine may take the file away from the other; both have to end up with its rules.
  QXEngine other(folder_.path());  // two programs share one folder
  engine.initialize();
  other.initialize();
  // Written after both engines are set up, and no reload follows, so they have to notice the file
  // themselves.
  writeRuleText(full(1, kMonday), ruleLines(10));
  const std::vector<int> loaded = {10, 10, 10};
  EXPECT_TRUE(platform::comesTrue([&] { return scores(engine) == loaded && scores(other) == loaded; }));
}

TEST_F(EngineTest, OneRuleCopyIsReplacedToo) {
  std::ofstream(folder_ / "quellex.conf") << "num_rule_copies=1\n";
  writeRuleText(full(1, kMonday), ruleLines(10));
  QXEngine engine(folder_.path());
  engine.initialize();
  writeRuleText(full(1, kTuesday), ruleLines(20));
  // The reload has to work without a spare copy to switch to.
  engine.reloadRules(folder_.path());
  EXPECT_EQ(scores(engine), std::vector<int>({20, 20, 20}));
}

TEST_F(EngineTest, RulesOfAnotherFolderStayInForce) {
  // The short interval makes the ticks short.
  std::ofstream(folder_ / "quellex.conf") << "ruleupdate=0\nzendo_stat_interval=1\n";
  writeRuleText(full(1, kMonday), ruleLines(10));
  const TestFolder other;
  writeRuleText(other / ("qx1.bin.full." + kTuesday), ruleLines(20));
  QXEngine engine(folder_.path());
  engine.initialize();
  // From here on the engine has to follow the other folder, although its own still holds Monday's
  // rules with score 10.
  EXPECT_EQ(engine.reloadRules(other.path()), QX_OK);

  writeRuleText(other / ("qx1.bin.full." + kWednesday), ruleLines(30));
  // Waits for any change away from 20 instead of for 30. A fall back to the engine's own folder
  // would end the wait with 10 and fail the next line with the actual scores.
  EXPECT_TRUE(platform::comesTrue([&] { return scores(engine)[0] != 20; }));
  EXPECT_THAT(scores(engine), testing::ElementsAre(30, 30, 30));
}

TEST_F(EngineTest, TheOptionsOfRuleFilesCountFromTheStart) {
  // This file carries an option instead of rules. The word history exists after the first
  // initialize only if that option was applied before the histories were opened.
  writeRuleData(full(21, kMonday), "+,opt,enable_word_training,function option_eval(a) return 'yes' end,0\n");
  std::ofstream(folder_ / "quellex.conf") << "ruleupdate=0\n";
  QXEngine engine(folder_.path());
  engine.initialize();
  EXPECT_NE(engine.wordHistory(), nullptr);
}

TEST_F(EngineTest, ScoreOffsetsAnswerByTheStateOfTheEngine) {
  const std::string text = "Subject: hello\r\n\r\nA text to remember\r\n";
  const auto length = static_cast<unsigned>(text.size());
  // Expected answers for three states: before initialize, with offsets switched off, and with
  // offsets on. The loops below run them in the order fresh, on, off.
  const struct {
    std::string name;
    std::function<int(QXEngine&)> call;
    int fresh, off, on;
  } cases[] = {
      {"addAddress", [](QXEngine& it) { return it.addAddress(1, "a@b.example"); }, 0, 0, 0},
      {"addAddress", [](QXEngine& it) { return it.addAddress(1, nullptr); }, 0, 0, 1001},
      {"deleteAddress", [](QXEngine& it) { return it.deleteAddress("x@b.example"); }, 1001, 0, 0},
      {"deleteAddress", [](QXEngine& it) { return it.deleteAddress(nullptr); }, 1001, 0, 1001},
      {"deleteMessage", [&](QXEngine& it) { return it.deleteMessage(text.c_str(), length); }, 1001, 0, 0},
      {"deleteMessage", [](QXEngine& it) { return it.deleteMessage(nullptr, 5); }, 1001, 0, 1001},
      {"saveScoreOffsets", [](QXEngine& it) { return it.saveScoreOffsets(); }, 1001, 0, 0},
      {"flushTrainingWriteBuffer", [](QXEngine& it) { return it.flushTrainingWriteBuffer(); }, 1001, 0, 0},
  };
  std::ofstream(folder_ / "quellex.conf") << "use_score_offsets=yes\ndbg_logfile=log\ndbg_verbose_level=5\n";
  QXEngine engine(folder_.path());
  for (const auto& test : cases) EXPECT_EQ(test.call(engine), test.fresh) << test.name;
  engine.initialize();
  for (const auto& test : cases) EXPECT_EQ(test.call(engine), test.on) << test.name;
  engine.options().setOption("use_score_offsets", "no");
  // The tests reload after setting an option, so that the new value is in force for the next
  // calls.
  engine.options().reloadOptions();
  for (const auto& test : cases) {
    EXPECT_EQ(test.call(engine), test.off) << test.name;
    EXPECT_THAT(log(), testing::HasSubstr("Reliability : Inside QXEngine::" + test.name + "\n"));
  }
  engine.options().setOption("use_score_offsets", "yes");
  engine.options().reloadOptions();

  // What was flushed is there for others at once.
  LearntMessage message;
  message.fingerprint = QXMessage(engine).getFingerprint(text.c_str(), length);
  // A weight of 50 is too small to teach the histories, so this stores nothing but a score offset
  // of 50.
  engine.addMessage(50, text.c_str(), length, 0);
  engine.flushTrainingWriteBuffer();
  // A second engine on the same folder knows only what is on disk, which shows that the flush
  // wrote it.
  QXEngine other(folder_.path());
  other.initialize();
  // The capital letter is deliberate: addresses must be found whatever their case.
  EXPECT_EQ(other.getAddressOffset("A@b.example"), 1);
  EXPECT_EQ(other.getScoreOffset(message), 50);
  other.deleteAddress("a@b.example");
  other.deleteMessage(text.c_str(), length);
  EXPECT_EQ(other.getAddressOffset("a@b.example"), 0);
  EXPECT_EQ(other.getScoreOffset(message), 0);
}

}  // namespace
}  // namespace Quellex
