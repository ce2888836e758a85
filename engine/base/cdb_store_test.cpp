/*
 * Writes databases into folders made for the test and reads them back, with repeated, empty and
 * overlong keys. Further tests leave a writer without a commit and feed damaged bytes to the
 * readers, which must then end without a crash but may answer anything.
 */
#include "engine/base/cdb_store.h"

#include <gmock/gmock.h>

#include <random>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const SiteSettings kSite;

TEST(CdbStore, FindsAllValuesOfAKey) {
  const TestFolder folder;
  // Close to the usual limit of 255 bytes for a file name, which the new file beside the target
  // has to respect too.
  const std::string path = folder / std::string(200, 'n');
  QXCdbWriter writer(path, kSite);
  ASSERT_TRUE(writer);
  const std::string longKey(600, 'k');
  EXPECT_TRUE(writer.add("host", "1"));
  EXPECT_TRUE(writer.add(longKey, std::string(10000, 'v')));
  EXPECT_TRUE(writer.add("host", "2"));
  EXPECT_TRUE(writer.add("", ""));
  EXPECT_FALSE(fileExists(path));
  EXPECT_TRUE(writer.commit());
  EXPECT_FALSE(writer.commit());

  EXPECT_THAT(cdbFindAll(path, "host", kSite), ElementsAre("1", "2"));
  EXPECT_THAT(cdbFindAll(path, "", kSite), ElementsAre(""));
  EXPECT_THAT(cdbFindAll(path, "hos", kSite), IsEmpty());
  // This key of 517 bytes is cut to the same 512 as the stored one and matches. The 511 bytes
  // asked for next are a different key.
  EXPECT_THAT(cdbFindAll(path, longKey.substr(0, 512) + "other", kSite), ElementsAre(std::string(8191, 'v')));
  EXPECT_THAT(cdbFindAll(path, longKey.substr(0, 511), kSite), IsEmpty());
  EXPECT_THAT(cdbFindAll(folder / "missing", "host", kSite), IsEmpty());
  EXPECT_EQ(readFile(path)->find("host"), std::string::npos);  // keys are scrambled

  std::vector<std::string> keys;
  EXPECT_TRUE(
      cdbForEach(path, kSite, [&](std::string_view key, std::string_view) { keys.emplace_back(key); }));
  // Keys come back unscrambled and in the order of writing, the repeated one twice.
  EXPECT_THAT(keys, ElementsAre("host", longKey.substr(0, 512), "host", ""));
}

TEST(CdbStore, KeepsTheOldFileWithoutACommit) {
  const TestFolder folder;
  const std::string path = folder / "store.cdb";
  {
    QXCdbWriter first(path, kSite);
    first.add("k", "old");
    ASSERT_TRUE(first.commit());
    // Dies at the end of the block without a commit, after the first writer has already put its
    // file in place.
    QXCdbWriter abandoned(path, kSite);
    abandoned.add("k", "new");
  }
  EXPECT_THAT(cdbFindAll(path, "k", kSite), ElementsAre("old"));

  QXCdbWriter nowhere(folder / "missing/store.cdb", kSite);
  EXPECT_FALSE(nowhere);
  EXPECT_FALSE(nowhere.add("k", "v"));
  EXPECT_FALSE(nowhere.commit());
}

TEST(CdbStore, SurvivesDamagedFiles) {
  const TestFolder folder;
  const std::string path = folder / "store.cdb";
  QXCdbWriter writer(path, kSite);
  for (int i = 0; i < 50; ++i) writer.add("key" + std::to_string(i), std::string(20, 'v'));
  ASSERT_TRUE(writer.commit());
  const std::string whole = *readFile(path);

  // A fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    // Every third round also cuts the file, to a length between nothing and one byte short of
    // whole.
    std::string damaged = whole.substr(0, round % 3 == 0 ? random() % whole.size() : whole.size());
    for (int flips = 0; flips < 20 && !damaged.empty(); ++flips) {
      damaged[random() % damaged.size()] = static_cast<char>(random());
    }
    ASSERT_TRUE(writeStringToFile(damaged, path));
    // The answers are ignored, because a flipped byte may change a key, a value or a position.
    for (int i = 0; i < 50; i += 7) cdbFindAll(path, "key" + std::to_string(i), kSite);
    size_t bytes = 0;
    cdbForEach(path, kSite,
               [&](std::string_view key, std::string_view value) { bytes += key.size() + value.size(); });
    // Records lie one behind another, so together they can't hold more than the file. A larger sum
    // would mean that the walk read some bytes twice.
    EXPECT_LE(bytes, damaged.size());
  }
}

}  // namespace
}  // namespace Quellex
