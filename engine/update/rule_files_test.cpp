#include "engine/update/rule_files.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "engine/base/log.h"
#include "engine/base/test_folder.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

const std::string kMonday = "2024.12.16.07.21.42";
const std::string kTuesday = "2024.12.17.07.21.42";
const std::string kWednesday = "2024.12.18.07.21.42";

TEST(RuleFileNames, CarryTheirVersion) {
  EXPECT_EQ(rule_file_version("qx12.bin.full." + kMonday), kMonday);
  EXPECT_EQ(rule_file_version("qx12.bin.incr." + kMonday), kMonday);
  EXPECT_EQ(rule_file_version("qx12.bin"), "");
  EXPECT_EQ(rule_version_to_time("1971.01.01.00.00.00"), 31'536'000u);
  EXPECT_EQ(rule_version_to_time("1971.01.02.00.00.00"), 31'622'400u);
  EXPECT_EQ(rule_version_to_time("1971.01.02"), 0u);
}

TEST(RuleFileSet, TheNewestFullFileAndWhatFollowsItAreCurrent) {
  const RuleFileSet set = select_rule_file_set({
      "qx7.bin.full." + kMonday,
      "qx7.bin.full." + kTuesday,
      "qx7.bin.incr." + kMonday,
      "qx7.bin.incr." + kTuesday,
      "qx7.bin.incr." + kWednesday,
  });
  EXPECT_THAT(set.current, ElementsAre("qx7.bin.full." + kTuesday, "qx7.bin.incr." + kWednesday));
  EXPECT_EQ(set.version(), kWednesday);
  EXPECT_EQ(select_rule_file_set({"qx7.bin.incr." + kMonday}).version(), "");
  EXPECT_EQ(select_rule_file_set({"qx7.bin.incr." + kMonday, "qx7.bin.full." + kTuesday}).version(),
            kTuesday);
}

TEST(RuleFileSet, OneFromDaysAheadKeepsOffNoOther) {
  const std::string now = "qx7.bin.full." + kMonday, change = "qx7.bin.incr." + kTuesday;
  for (const std::string ahead :
       {"2038.01.20.00.00.00", "2106.02.08.00.00.00", "9999.12.31.23.59.59", "2026x12.14.07.21.42"}) {
    const std::string full = "qx7.bin.full." + ahead, incremental = "qx7.bin.incr." + ahead;
    EXPECT_THAT(select_rule_file_set({now, full, change, incremental}).current, ElementsAre(now, change))
        << ahead;
    // When the clock was set back, all files may be from days ahead. Then they count.
    EXPECT_THAT(select_rule_file_set({change, full, incremental}).current, ElementsAre(full)) << ahead;
  }
}

class RuleFilesTest : public testing::Test {
 protected:
  struct Lines : RuleLineSink {
    bool begin(const RuleSource& from) override {
      source = from;
      return true;
    }
    void line(const RuleLine& line) override { texts.emplace_back(line.text()); }
    RuleSource source;
    std::vector<std::string> texts;
  };

  std::string full(const std::string& base, const std::string& version) const {
    return folder_ / (base + ".full." + version);
  }
  std::string incremental(const std::string& base, const std::string& version) const {
    return folder_ / (base + ".incr." + version);
  }
  std::vector<std::string> files() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path())) {
      names.push_back(entry.path().filename());
    }
    return names;
  }
  static void cutInHalf(const std::string& path) {
    std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
  }
  static void age(const std::string& path, std::chrono::seconds by) {
    std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) - by);
  }

  TestFolder folder_;
  SiteSettings site_;
  QXLog log_;
  RuleFolders folders_{folder_.path(), folder_.path(), site_, log_};
  Lines lines_;
};

TEST_F(RuleFilesTest, ASetIsHandedOverOldestFirst) {
  writeRuleData(incremental("qx9.bin", kWednesday), "-,pink,1,c\n");
  writeRuleData(incremental("qx9.bin", kTuesday), "+,pink,1,c\n");
  writeRuleData(full("qx9.bin", kMonday), "+,pink,1,a\n+,pink,1,b\n");
  EXPECT_EQ(read_cache(folders_, "qx9.bin", lines_), RuleSetState::loaded);
  EXPECT_THAT(lines_.texts, ElementsAre("+,pink,1,a", "+,pink,1,b", "+,pink,1,c", "-,pink,1,c"));
  EXPECT_EQ(lines_.source.full, "qx9.bin.full." + kMonday);
  EXPECT_EQ(lines_.source.incremental, "qx9.bin.incr." + kWednesday);
  EXPECT_EQ(read_cache(folders_, "qx8.bin", lines_), RuleSetState::missing);
}

// Each damaged file is set aside with an alarm, and the next best content takes its place.
TEST_F(RuleFilesTest, DamagedFilesAreKeptButNotRead) {
  std::vector<std::string> alarms;
  log_.setAlarmListener([&](const std::string& text) { alarms.push_back(text); });
  writeRuleData(full("qx9.bin", kMonday), "+,pink,1,monday\n");
  writeRuleData(full("qx9.bin", kWednesday), "+,pink,1,wednesday\n");
  writeRuleData(incremental("qx9.bin", kTuesday), "+,pink,1,tuesday\n");
  cutInHalf(full("qx9.bin", kWednesday));
  EXPECT_EQ(read_cache(folders_, "qx9.bin", lines_), RuleSetState::loaded);
  EXPECT_THAT(lines_.texts, ElementsAre("+,pink,1,monday", "+,pink,1,tuesday"));

  lines_.texts.clear();
  std::ofstream(incremental("qx9.bin", kTuesday), std::ios::app) << "more";
  std::ofstream(incremental("qx9.bin", kWednesday)) << "<html>404</html>";
  EXPECT_EQ(read_cache(folders_, "qx9.bin", lines_), RuleSetState::loaded);
  EXPECT_THAT(lines_.texts, ElementsAre("+,pink,1,monday"));

  const std::string kept[] = {full("qx9.bin", kWednesday) + ".damaged",
                              incremental("qx9.bin", kTuesday) + ".damaged",
                              incremental("qx9.bin", kWednesday) + ".damaged"};
  using testing::HasSubstr;
  EXPECT_THAT(alarms, ElementsAre(HasSubstr(kept[0]), HasSubstr(kept[1]), HasSubstr(kept[2])));
  for (const std::string& file : kept) age(file, 601s);
  cleanup_rule_file(folders_, "qx9.bin");
  for (const std::string& file : kept) EXPECT_TRUE(fileExists(file)) << file;
  EXPECT_THAT(list_rule_files(folder_.path(), "qx9.bin"), ElementsAre("qx9.bin.full." + kMonday));
}

TEST_F(RuleFilesTest, AFileThatIsStillBeingCopiedIsLeftAlone) {
  writeRuleData(full("qx9.bin", kMonday), "+,pink,1,monday\n");
  const std::string arriving = full("qx9.bin", kTuesday);
  writeRuleData(arriving, "+,pink,1,tuesday\n");
  const std::string whole = readFile(arriving).value();
  cutInHalf(arriving);
  std::jthread copying([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(5ms))
      std::ofstream(arriving, std::ios::app) << 'x';
    std::ofstream(arriving) << whole;
  });
  EXPECT_EQ(read_cache(folders_, "qx9.bin", lines_), RuleSetState::incomplete);
  EXPECT_THAT(lines_.texts, ElementsAre("+,pink,1,monday"));
  copying = {};

  lines_.texts.clear();
  EXPECT_EQ(read_cache(folders_, "qx9.bin", lines_), RuleSetState::loaded);
  EXPECT_THAT(lines_.texts, ElementsAre("+,pink,1,tuesday"));
}

TEST_F(RuleFilesTest, AnotherReaderIsWaitedForButADeadOneIsNot) {
  writeRuleData(full("qx9.bin", kMonday), "+,pink,1,a\n");
  // What a killed program leaves behind.
  std::ofstream(full("qx9.bin", kMonday) + ".lkr0");
  EXPECT_EQ(read_cache(folders_, "qx9.bin", lines_), RuleSetState::loaded);

  LockFile other = createLockFile(full("qx9.bin", kMonday), folder_.path(), folder_.path(), true);
  auto reading = std::async(std::launch::async, [&] {
    std::this_thread::sleep_for(200ms);
    other.removeLockFile();
  });
  EXPECT_EQ(read_cache(folders_, "qx9.bin", lines_), RuleSetState::loaded);
  EXPECT_THAT(lines_.texts, ElementsAre("+,pink,1,a", "+,pink,1,a"));
}

TEST_F(RuleFilesTest, SetsOneAndTwoAreTextsAndMayBePlainFiles) {
  writeRuleText(folder_ / "qx1.bin", "plain\n");
  EXPECT_EQ(read_rule_file_set(folders_, "qx1.bin").files.at(0).text, "plain\n");
  writeRuleText(full("qx1.bin", kMonday), "monday\n");
  writeRuleData(incremental("qx1.bin", kTuesday), "+,rule,1\n");
  const RuleSetContent content = read_rule_file_set(folders_, "qx1.bin");
  ASSERT_EQ(content.files.size(), 2u);
  EXPECT_EQ(content.files[0].text, "monday\n");
  EXPECT_EQ(content.files[1].text, "+,rule,1\n");
  EXPECT_EQ(content.version, kTuesday);

  // Each kind fails the other's check.
  EXPECT_TRUE(verify_rule_file(full("qx1.bin", kMonday), site_, log_));
  EXPECT_TRUE(verify_rule_file(incremental("qx1.bin", kTuesday), site_, log_));
  std::filesystem::copy_file(full("qx1.bin", kMonday), full("qx3.bin", kMonday));
  std::filesystem::copy_file(full("qx1.bin", kMonday), full("qx5.bin", kMonday));
  EXPECT_FALSE(verify_rule_file(full("qx3.bin", kMonday), site_, log_));
  EXPECT_FALSE(verify_rule_file(full("qx5.bin", kMonday), site_, log_));
}

// It is no data file, and a wrong address may answer with anything.
TEST_F(RuleFilesTest, OnlyATableOfCountriesReplacesTheOld) {
  const auto write = [&](const std::string& path, const std::string& text) {
    gzbf file;
    ASSERT_TRUE(file.openWrite(path, {}) && file.write(text) && file.close());
    age(path, 3s);  // so it has arrived
  };
  const std::string page = "<html>" + std::string(100, ' ') + "Please log in</html>";
  write(full("qx5.bin", kMonday), "1,2,de\n");  // as small as that
  for (const bool packed : {false, true}) {
    packed ? write(full("qx5.bin", kTuesday), page) : void(std::ofstream(full("qx5.bin", kTuesday)) << page);
    EXPECT_FALSE(verify_rule_content("qx5.bin.full." + std::string(kTuesday),
                                     readFile(full("qx5.bin", kTuesday)).value(), site_, log_));
    cleanup_rule_file(folders_, "qx5.bin");
    EXPECT_TRUE(fileExists(full("qx5.bin", kMonday)));
  }
  write(full("qx5.bin", kTuesday), "1,2,at\n");
  write(full("qx5.bin", kWednesday), "");
  cleanup_rule_file(folders_, "qx5.bin");
  EXPECT_THAT(list_rule_files(folder_.path(), "qx5.bin"), ElementsAre("qx5.bin.full." + kTuesday));
}

TEST_F(RuleFilesTest, OnlyAGoodFullFileReplacesOlderOnes) {
  writeRuleData(full("qx9.bin", kMonday), "+,pink,1,monday, and enough behind it\n");
  writeRuleData(incremental("qx9.bin", kMonday), "+,pink,1,monday, and enough behind it\n");
  writeRuleData(full("qx9.bin", kTuesday), "+,pink,1,tuesday, and enough behind it\n");
  const std::string whole = readFile(full("qx9.bin", kTuesday)).value();
  std::string damaged = whole;
  damaged[damaged.size() / 2] ^= 1;
  std::ofstream(full("qx9.bin", kTuesday)) << damaged;
  cleanup_rule_file(folders_, "qx9.bin");
  EXPECT_EQ(files().size(), 3u);

  std::ofstream(full("qx9.bin", kTuesday)) << whole;
  cleanup_rule_file(folders_, "qx9.bin");
  EXPECT_THAT(files(), ElementsAre("qx9.bin.full." + kTuesday));
}

TEST_F(RuleFilesTest, ThoseFromDaysAheadWaitUntilTheClockIsRight) {
  const std::string ahead = "9999.12.31.23.59.59";
  for (const std::string& path : {full("qx9.bin", "2024.12.14.07.21.42"), full("qx9.bin", kMonday),
                                  full("qx9.bin", ahead), incremental("qx9.bin", ahead)})
    writeRuleData(path, "+,pink,1,a, and enough behind it to be a file\n");
  cleanup_rule_file(folders_, "qx9.bin");
  EXPECT_THAT(list_rule_files(folder_.path(), "qx9.bin"),
              ElementsAre("qx9.bin.full." + kMonday, "qx9.bin.full." + ahead, "qx9.bin.incr." + ahead));
  // Once that changes, the rules are loaded again.
  for (const RuleFileStamp& stamp : stamp_rule_files(folder_.path()))
    EXPECT_EQ(stamp.ahead, stamp.name.ends_with(ahead)) << stamp.name;
}

TEST_F(RuleFilesTest, CleaningRemovesWhatInterruptedWritesLeft) {
  const std::string kept[] = {full("qx9.bin", kMonday) + "abc123", folder_ / "qx9.bin.tmpabc123",
                              full("qx9.bin", kTuesday), folder_ / "qx9.bin.tmp"};
  const std::string stale[] = {full("qx9.bin", kMonday) + "def456", folder_ / "qx9.bin.tmpdef456",
                               full("qx9.bin", kWednesday), full("qx9.bin", kMonday) + ".lkr0"};
  for (const std::string& path : kept) std::ofstream(path) << "x";
  for (const std::string& path : stale) std::ofstream(path) << "x";
  for (const std::string& path : stale) age(path, 601s);
  age(folder_ / "qx9.bin.tmp", 601s);  // a database in use, not a sibling of one
  cleanup_rule_file(folders_, "qx9.bin");
  for (const std::string& path : kept) EXPECT_TRUE(fileExists(path)) << path;
  for (const std::string& path : stale) EXPECT_FALSE(fileExists(path)) << path;
}

TEST_F(RuleFilesTest, QuestionsAboutASet) {
  writeRuleData(full("qx4.bin", kMonday), "x\n");
  EXPECT_FALSE(has_newer_incremental(folder_.path(), "qx4.bin"));
  EXPECT_TRUE(find_latest_rule_files(folder_.path(), "qx4.bin").merged.empty());
  for (const char* base : {"qx4.bin", "qx21.bin", "qx6.bin"})
    std::ofstream(incremental(base, kTuesday)) << "12345";
  EXPECT_TRUE(has_newer_incremental(folder_.path(), "qx4.bin"));
  EXPECT_TRUE(lacks_full_rule_file(folder_.path(), "qx6.bin"));
  // Neither set 21 nor a set without full file counts.
  EXPECT_EQ(pending_incremental_size(folder_.path()), 5u);
  EXPECT_EQ(find_latest_rule_files(folder_.path(), "qx4.bin").current, full("qx4.bin", kMonday));
  EXPECT_EQ(find_latest_rule_files(folder_.path(), "qx4.bin").merged, full("qx4.bin", kTuesday));
}

TEST_F(RuleFilesTest, StampsTellEveryChangeOfRuleFilesAndNoOther) {
  const std::string file = full("qx9.bin", kMonday);
  std::ofstream(file) << "one";
  auto before = stamp_rule_files(folder_.path());
  for (const char* other : {"qx9.bin.tmp", "qx3.bin", "qx22.bin.full.2026.12.14.07.21.42", "quellex.conf"}) {
    std::ofstream(folder_ / other) << "x";
  }
  std::ofstream(file + ".lkr0");
  EXPECT_EQ(stamp_rule_files(folder_.path()), before);

  const std::function<void()> changes[] = {
      [&] { std::ofstream(file) << "four"; },
      [&] { age(file, 1s); },
      [&] { std::ofstream(folder_ / "qx1.bin") << "x"; },
      [&] { std::filesystem::remove(file); },
  };
  for (const auto& change : changes) {
    change();
    const auto after = stamp_rule_files(folder_.path());
    EXPECT_NE(after, before);
    before = after;
  }
}

}  // namespace
}  // namespace Quellex
