/*
 * Drives the engine through its C functions and checks the codes, scores and texts that come back.
 * The fixture gives each test a folder with two sender lists, so that a mail from a listed domain
 * has a known score of 0 or 100. Tests add files to that folder or read what the engine leaves
 * there. Much depends on order: the fixture only constructs the engine, and each test chooses when
 * to initialise it, set options and reload.
 */
#include "engine/api/qxcore.h"

#include <gtest/gtest.h>

#include <ctime>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "engine/base/files.h"
#include "engine/base/regex.h"
#include "engine/base/test_folder.h"

namespace {

using Quellex::TestFolder;

// The sender is on neither list, so tests that score this message check only that the result is at
// most 100.
const char* const kMessage =
    "From: eve@shop.example\r\nTo: me@home.example\r\nSubject: an offer\r\n\r\nHello, this is the text.\r\n";

// An engine for a folder of its own. Mail from @friend.example is approved, from
// @foe.example blocked, so that its score is known.
class QxCoreTest : public testing::Test {
 protected:
  // The lists are written first, so they are in place whenever a test initialises the engine, even
  // by its first scoring.
  QxCoreTest() {
    std::ofstream(folder_ / "approvedsenders") << "friend.example\n";
    std::ofstream(folder_ / "blockedsenders") << "foe.example\n";
    engine_ = QX_constructor("test", folder_.path().c_str());
  }
  // The body runs before the members are destroyed, so folder_ still exists while the engine saves
  // what it learned.
  ~QxCoreTest() override { QX_destructor(engine_); }

  // Any failure reads as "(none)", also a value that doesn't fit into 100 bytes with its zero.
  std::string option(const char* name) {
    char value[100] = "";
    unsigned length = sizeof value;
    return QX_getOption(engine_, name, value, &length) == QX_OK ? value : "(none)";
  }

  TestFolder folder_;
  void* engine_ = nullptr;
};

TEST(QxCore, ANullHandleIsAnsweredByEveryFunction) {
  // The other arguments are valid, with a size large enough for each call, so only the null handle
  // can cause the code.
  unsigned number = 100;
  int part = 0;
  char buffer[100];
  EXPECT_EQ(QX_constructor("test", nullptr), nullptr);
  EXPECT_EQ(QX_getMessage(nullptr, 0, "text", 1), nullptr);
  const int results[] = {
      QX_destructor(nullptr),
      QX_initialize(nullptr),
      QX_setOption(nullptr, "netcheck", "no"),
      QX_getOption(nullptr, "netcheck", buffer, &number),
      QX_reloadOptions(nullptr),
      QX_score(nullptr, "", "", 0, 0, 0, &number),
      QX_score2(nullptr, "", 0, &number),
      QX_score3(nullptr, 0, &number),
      QX_getMessageInfo(nullptr, "charsets", buffer, &number),
      QX_delMessage(nullptr),
      QX_addMessage(nullptr, "", "", 100, 0),
      QX_addMessage2(nullptr, "", 100, 0),
      QX_addSpamAddrTo(nullptr, "a@b", 1, 0),
      QX_addSpamAddrFrom(nullptr, "a@b", 1, 0),
      QX_getSpamAddrFrom(nullptr, "a@b", &part),
      QX_readOldAddrSettings(nullptr, "file"),
      QX_reportSenders(nullptr),
      QX_addReportSender(nullptr, 0, "a@b", "", ""),
      QX_addReportSender2(nullptr, 0, "a@b", ""),
      QX_bounce(nullptr, "a@b", ""),
      QX_setNetworkCallback(nullptr, buffer, nullptr),
      QX_getRuleVersion(nullptr, 1, buffer, &number),
      QX_getLastRuleUpdateTime(nullptr, &part, &part, &part, &part, &part, &part),
      QX_getEngineVersion(nullptr, buffer, &number),
  };
  for (int result : results) EXPECT_EQ(result, QX_ERR_NULL_HANDLE);
}

TEST_F(QxCoreTest, OptionsHoldFromTheNextReload) {
  EXPECT_EQ(option("enable_spamcompiler"), "no");  // whatever the default says
  EXPECT_EQ(option("spam_threshold"), "auto");
  EXPECT_EQ(QX_initialize(engine_), QX_OK);
  // The mixed case is intended: the option is read back below under its lower-case name.
  EXPECT_EQ(QX_setOption(engine_, "Spam_Threshold", "80"), QX_OK);
  EXPECT_EQ(QX_reloadOptions(engine_), QX_OK);
  EXPECT_EQ(option("spam_threshold"), "80");
  EXPECT_EQ(QX_setOption(engine_, "no_such_option", "1"), QX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(QX_setOption(engine_, "spam_threshold", ""), QX_ERR_INVALID_VALUE);

  // "80" needs 3 bytes with its zero, so 2 is just too small. The size also shows that the refused
  // value above left "80" in place. A null buffer will do for asking the size.
  unsigned length = 2;
  EXPECT_EQ(QX_getOption(engine_, "spam_threshold", nullptr, &length), QX_ERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(length, 3u);
}

// The option log names every option with its value and who chose it.
std::map<std::string, std::pair<std::string, std::string>> readOptionLog(const std::string& path) {
  std::map<std::string, std::pair<std::string, std::string>> options;
  Quellex::QXRegex line;
  // With "m" the anchors match at each line. A line "--spam_threshold-- --80-- --user--" yields
  // the name, the value and the source as groups 1 to 3; group 0 is the whole match.
  line.compile("^--(.*)-- --(.*)-- --(.*)--$", "m");
  std::vector<std::vector<std::string>> lines;
  // A file that can't be read counts as empty and gives an empty map, which the caller's check of
  // the size then catches.
  line.matchAll(Quellex::readFile(path).value_or(""), lines);
  for (const auto& parts : lines) options[parts[1]] = {parts[2], parts[3]};
  return options;
}

TEST_F(QxCoreTest, EveryOptionCanBeSetReadAndGivenBack) {
  // These two are set before QX_initialize so that they hold when it writes the log. They then
  // appear there with the source "user", and the loop below passes over them.
  QX_setOption(engine_, "verbose", "yes");
  QX_setOption(engine_, "dbg_logfile", "log");
  ASSERT_EQ(QX_initialize(engine_), QX_OK);
  const auto before = readOptionLog(folder_ / "qxopt.tmp");
  // An exact count, to be changed along with the set of options. It is an ASSERT because the loop
  // would pass without checking anything if the log were empty.
  ASSERT_EQ(before.size(), 215u);

  std::map<std::string, std::string> chosen;
  for (const auto& [name, entry] : before) {
    const auto& [value, source] = entry;
    // Where the option log lies, and what only the engine writes.
    if (source == "user" || name == "tmpdir" || name.find("training_total") != std::string::npos) continue;
    // An untouched option reads "auto" under its own name, while the name with "_value" gives what
    // is in force, which must match the log.
    EXPECT_EQ(option(name.c_str()), "auto") << name;
    EXPECT_EQ(option((name + "_value").c_str()), value) << name;

    // The log doesn't tell an option's type, so it is judged by the value: "no" is a switch and
    // becomes "yes", "50" is a number and becomes "150", other text becomes "x".
    const bool isSwitch = value == "yes" || value == "no";
    // Asks for at least one digit, as an empty value or a lone "-" would pass the second test.
    // prodcode is treated as text whatever it looks like.
    const bool isNumber = value.find_first_of("0123456789") != std::string::npos &&
                          value.find_first_not_of("-0123456789") == std::string::npos && name != "prodcode";
    chosen[name] = isSwitch ? (value == "yes" ? "no" : "yes") : isNumber ? "150" : "x";
    EXPECT_EQ(QX_setOption(engine_, name.c_str(), chosen[name].c_str()), QX_OK) << name;
    for (const char* refused : {"", "-2147483648"}) {
      if (!isNumber) continue;
      EXPECT_EQ(QX_setOption(engine_, name.c_str(), refused), QX_ERR_INVALID_VALUE) << name;
    }
    // Read after the refused values, so it also proves that a refusal keeps the earlier choice.
    EXPECT_EQ(option(name.c_str()), chosen[name]) << name;
  }
  // The new values are only checked in the log after this, since options set on an initialised
  // engine wait for a reload. Initialising again also renews the log.
  EXPECT_EQ(QX_reloadOptions(engine_), QX_OK);
  EXPECT_EQ(QX_initialize(engine_), QX_OK);
  const auto after = readOptionLog(folder_ / "qxopt.tmp");
  for (const auto& [name, value] : chosen) {
    EXPECT_EQ(after.at(name), std::pair(value, std::string("user"))) << name;
    // Giving the options back takes effect with the QX_initialize below, after which value and
    // source must both be as they were at the start.
    EXPECT_EQ(QX_setOption(engine_, name.c_str(), "auto"), QX_OK) << name;
  }
  EXPECT_EQ(QX_initialize(engine_), QX_OK);
  const auto givenBack = readOptionLog(folder_ / "qxopt.tmp");
  for (const auto& [name, value] : chosen) EXPECT_EQ(givenBack.at(name), before.at(name)) << name;
}

TEST_F(QxCoreTest, AnotherFolderCanTakeOver) {
  const TestFolder other;
  // The domain approved in the first folder is blocked in this one, so the same mail goes from 0
  // to 100 once the folder has changed.
  std::ofstream(other / "blockedsenders") << "friend.example\n";
  const char* const mail = "From: x@friend.example\r\n\r\nThe text.\r\n";
  unsigned score = 1000;
  // Also initialises the engine, without which the training below would be refused.
  QX_score2(engine_, mail, 0, &score);
  EXPECT_EQ(score, 0u);
  QX_addMessage2(engine_, kMessage, 200, 0);

  QX_setOption(engine_, "confdir", (other.path() + "/").c_str());
  EXPECT_EQ(QX_reloadOptions(engine_), QX_OK);
  QX_score2(engine_, mail, 0, &score);
  EXPECT_EQ(score, 100u);
  EXPECT_TRUE(std::ifstream(folder_ / "qxrh.bin.full").good());  // what was learned stays there
  QX_addMessage2(engine_, kMessage, 200, 0);
  // The exchange constructs the new engine first, then the old one is destroyed and saves its
  // learning. QX_initialize must come after that, or it would load the folder without the lesson.
  QX_destructor(std::exchange(engine_, QX_constructor("test", other.path().c_str())));
  QX_initialize(engine_);
  // 1 and not 2: the first lesson went to the first folder, the second to this one.
  EXPECT_EQ(option("ruletraining_totalspam"), "1");
}

TEST_F(QxCoreTest, FlagsAdjustTheScore) {
  QX_initialize(engine_);
  // From 100, lowering gives 95 and raising 105, capped at 100. With both flags lowering wins.
  // Lowered plus 30 is 125, capped again. From 0 only the added 30 shows.
  const struct {
    const char* from;
    int flags;
    unsigned score;
  } cases[] = {
      {"foe.example", 0, 100},
      {"foe.example", QX_SCORE_LOWER, 95},
      {"foe.example", QX_SCORE_RAISE, 100},
      {"foe.example", QX_SCORE_LOWER | QX_SCORE_RAISE, 95},
      {"foe.example", QX_SCORE_LOWER | QX_SCORE_ADD_30, 100},
      {"friend.example", 0, 0},
      {"friend.example", QX_SCORE_ADD_30, 30},
  };
  for (const auto& test : cases) {
    const std::string text = std::string("From: x@") + test.from + "\r\nSubject: hi\r\n\r\nThe text.\r\n";
    // No scoring can give 1000, so a score that was never written is noticed. Other tests start
    // from it for the same reason.
    unsigned score = 1000;
    EXPECT_EQ(QX_score2(engine_, text.c_str(), test.flags, &score), QX_OK);
    EXPECT_EQ(score, test.score) << test.from << " with " << test.flags;
  }
}

TEST_F(QxCoreTest, AMessageIsScoredAndAskedAbout) {
  // A message can be made before the engine is initialised, but unlike QX_score2, QX_score3 does
  // not initialise it.
  void* message = QX_getMessage(engine_, 0, kMessage, 0);
  unsigned score = 1000;
  EXPECT_EQ(QX_score3(message, 0, &score), QX_ERR_NULL_HANDLE);  // not initialised
  EXPECT_EQ(score, 1000u);
  QX_initialize(engine_);
  EXPECT_EQ(QX_score3(message, 0, &score), QX_OK);
  EXPECT_LE(score, 100u);

  char summary[1000];
  unsigned length = sizeof summary;
  EXPECT_EQ(QX_getMessageInfo(message, "scoring_summary", summary, &length), QX_OK);
  EXPECT_EQ(length, std::string(summary).size() + 1);
  EXPECT_EQ(QX_getMessageInfo(message, "no_such_item", summary, &length), QX_ERR_BAD_ARGUMENT);
  // A size of 0 is refused before the name is looked up, so even a known name gives this code.
  length = 0;
  EXPECT_EQ(QX_getMessageInfo(message, "scoring_summary", summary, &length), QX_ERR_NULL_HANDLE);
  EXPECT_EQ(QX_delMessage(message), QX_OK);

  // Null text still gives a handle, holding an empty text. Parsing it at once must do no harm, and
  // scoring it must leave the score alone.
  message = QX_getMessage(engine_, 0, nullptr, 1);
  score = 1000;
  EXPECT_EQ(QX_score3(message, 0, &score), QX_ERR_TOO_SHORT);
  EXPECT_EQ(score, 1000u);
  QX_delMessage(message);
}

TEST_F(QxCoreTest, TheFirstScoringInitialises) {
  unsigned score = 1000;
  EXPECT_EQ(QX_score(engine_, "From: x@friend.example\r\n", "The text.\r\n", 0, 0, 0, &score), QX_OK);
  // 0 is certain only if the approved list was loaded, so it proves that the scoring initialised
  // the engine.
  EXPECT_EQ(score, 0u);
}

TEST_F(QxCoreTest, TrainingIsCounted) {
  EXPECT_EQ(QX_addMessage2(engine_, kMessage, 120, 0), QX_ERR_NULL_HANDLE);  // not initialised
  EXPECT_EQ(QX_addMessage(engine_, "Subject: hello\r\n", "a text", 120, 0), QX_ERR_NULL_HANDLE);
  QX_initialize(engine_);
  // A reload makes the history that the option now asks for.
  QX_setOption(engine_, "enable_word_training", "yes");
  QX_reloadOptions(engine_);
  EXPECT_EQ(QX_addMessage2(engine_, kMessage, 120, 0), QX_OK);
  EXPECT_EQ(QX_addMessage(engine_, "Subject: hello\r\n", "a text to learn", -120, 0), QX_OK);
  // The limits are uneven: 100 already teaches spam, but wanted mail starts below -100. So this
  // call succeeds and both totals stay at 1.
  EXPECT_EQ(QX_addMessage2(engine_, kMessage, -100, 0), QX_OK);  // neither spam nor ham
  EXPECT_EQ(option("wordtraining_totalspam"), "1");
  EXPECT_EQ(option("wordtraining_totalham"), "1");
}

TEST_F(QxCoreTest, AddressScoresAreKept) {
  int offset = 0;
  QX_initialize(engine_);
  EXPECT_EQ(QX_addSpamAddrFrom(engine_, "a@b.example", 5, 0), QX_ERR_NULL_HANDLE);  // switched off
  QX_setOption(engine_, "use_score_history", "yes");
  QX_setOption(engine_, "use_score_offsets", "yes");
  QX_reloadOptions(engine_);
  EXPECT_EQ(QX_addSpamAddrFrom(engine_, "a@b.example", 5, 0), QX_OK);
  // Adds to the offset set above: 5 + 7 = 12.
  EXPECT_EQ(QX_addSpamAddrFrom(engine_, "a@b.example", 7, 1), QX_OK);
  EXPECT_EQ(QX_getSpamAddrFrom(engine_, "a@b.example", &offset), QX_OK);
  EXPECT_EQ(offset, 12);

  // Mixes a remark, a version line and an entry with a leading space and a capital letter; the
  // import has to accept them all.
  std::ofstream(folder_ / "old") << "# remark\nversion 1\n Old@b.example 0 9 x\n";
  EXPECT_EQ(QX_readOldAddrSettings(engine_, (folder_ / "old").c_str()), QX_OK);
  EXPECT_EQ(QX_readOldAddrSettings(engine_, (folder_ / "missing").c_str()), QX_ERR_NULL_HANDLE);
}

TEST_F(QxCoreTest, VersionsComeFromTheRuleFiles) {
  char version[25];
  unsigned length = sizeof version;
  int month, day, year, hour, minute, second;
  // Works without QX_initialize, and a rule file that doesn't exist is no error but an empty
  // version.
  EXPECT_EQ(QX_getRuleVersion(engine_, 7, version, &length), QX_OK);
  EXPECT_STREQ(version, "");
  // The content doesn't matter here. The version is expected from the file name.
  std::ofstream(folder_ / "qx7.bin.full.2026.11.30.23.59.58") << "x";
  std::ofstream(folder_ / "qx9.bin.full.2026.11.29.23.59.58") << "x";
  EXPECT_EQ(QX_getRuleVersion(engine_, 7, version, &length), QX_OK);
  EXPECT_STREQ(version, "2026.11.30.23.59.58");
  // One past the last rule file, 21.
  EXPECT_EQ(QX_getRuleVersion(engine_, 22, version, &length), QX_ERR_NULL_HANDLE);
  length = 24;
  EXPECT_EQ(QX_getRuleVersion(engine_, 7, version, &length), QX_ERR_BUFFER_TOO_SMALL);

  EXPECT_EQ(QX_getLastRuleUpdateTime(engine_, &month, &day, &year, &hour, &minute, &second), QX_OK);
  // The later of the two names counts, not the order of writing. 2026 is 126 years after 1900, and
  // November is 10 as months start from 0.
  EXPECT_EQ((std::array{year, month, day, hour, minute, second}), (std::array{126, 10, 30, 23, 59, 58}));

  // Restores the size, which was lowered to 24 above. It comes back as 6: five characters and the
  // zero.
  length = sizeof version;
  EXPECT_EQ(QX_getEngineVersion(engine_, version, &length), QX_OK);
  EXPECT_STREQ(version, "6.5.2");
  EXPECT_EQ(length, 6u);
}

TEST(QxCore, AFolderThatIsNoneGivesAnEngineWithoutRules) {
  const TestFolder folder;
  void* engine = QX_constructor("test", (folder / "missing").c_str());
  // A missing folder must not keep the handle from being made. It is first reported by
  // QX_initialize, and scoring still works afterwards.
  ASSERT_NE(engine, nullptr);
  EXPECT_EQ(QX_initialize(engine), QX_ERR_DIRECTORY);
  unsigned score = 1000;
  EXPECT_EQ(QX_score2(engine, kMessage, 0, &score), QX_OK);
  EXPECT_LE(score, 100u);
  QX_destructor(engine);
}

}  // namespace
