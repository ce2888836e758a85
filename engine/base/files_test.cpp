/*
 * Exercises whole-file reading, one-step replacement, file times and marker files on real files in
 * temporary folders. The replacement tests also count what is left in the folder, so that a
 * forgotten sibling file shows. The marker tests follow one marker through taking, refusal, moving
 * and release, and use a second process to leave one behind.
 */
#include "engine/base/files.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "engine/base/test_folder.h"
#include "platform/test_support.h"

namespace Quellex {
namespace {

TEST(Files, ReadsWholeFilesOrNothing) {
  const TestFolder folder;
  const std::string file = folder / "data";
  // The empty text tells an empty file from an unreadable one, and the zero byte, kept by the
  // explicit length 3, shows that nothing stops at it.
  for (const std::string& text : {std::string(), std::string("a\0b", 3), std::string(16384 * 3, 'x')}) {
    EXPECT_TRUE(writeStringToFile(text, file));
    EXPECT_EQ(readFile(file), text);
  }
  EXPECT_FALSE(readFile(folder / "missing"));
  EXPECT_FALSE(readFile(folder.path()));  // opens, but can't be read
}

TEST(Files, FailedReplacementKeepsTheOldFile) {
  const TestFolder folder;
  const std::string target = folder / "target";
  ASSERT_TRUE(writeStringToFile("old", target));

  EXPECT_FALSE(replaceFile(folder / "missing", target));
  EXPECT_FALSE(copyFileReplace(folder / "missing", target));
  EXPECT_FALSE(writeStringToFile("new", folder / "no-folder/file"));
  EXPECT_EQ(readFile(target), "old");

  ASSERT_TRUE(writeStringToFile("new", folder / "source"));
  EXPECT_TRUE(copyFileReplace(folder / "source", target));
  EXPECT_EQ(readFile(target), "new");
  // No file named "moved" exists yet, so this is the plain rename; with "target" it makes the two
  // entries counted below.
  EXPECT_TRUE(replaceFile(folder / "source", folder / "moved"));
  EXPECT_FALSE(fileExists(folder / "source"));
  // Nothing is left over from any of it.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
}

TEST(Files, TellsAgeInSeconds) {
  const TestFolder folder;
  ASSERT_TRUE(writeStringToFile("x", folder / "file"));
  EXPECT_NEAR(static_cast<double>(fileModTime(folder / "file")), static_cast<double>(std::time(nullptr)), 5);
  EXPECT_EQ(fileModTime(folder / "missing"), 0);
  // The missing file counts as 0, so the difference is 0 minus the other's time.
  EXPECT_EQ(fileModTimeDiff(folder / "missing", folder / "file"), -fileModTime(folder / "file"));
}

TEST(LockFile, HoldsOffItsOwnKindOnly) {
  const TestFolder folder;
  const std::string conf = folder / "conf";
  const std::string work = folder / "work";
  std::filesystem::create_directory(conf);
  std::filesystem::create_directory(work);
  // The conf prefix is swapped for work, so the marker is work/qx1.bin.lkr0 for a reader and
  // work/qx1.bin.lkw0 for a writer.
  const auto lock = [&](bool reader) { return createLockFile(conf + "/qx1.bin", conf, work, reader); };

  LockFile reader = lock(true);
  EXPECT_TRUE(reader);
  EXPECT_TRUE(fileExists(work + "/qx1.bin.lkr0"));
  EXPECT_FALSE(lock(true));
  EXPECT_TRUE(fileExists(work + "/qx1.bin.lkr0"));  // a refused one removes nothing
  // The granted temporary gives its marker back at the end of the statement, so it doesn't disturb
  // the steps below.
  EXPECT_TRUE(lock(false));

  // The marker now belongs to `moved` alone; `reader` is no longer granted and removes nothing
  // when it is destroyed.
  LockFile moved = std::move(reader);
  EXPECT_FALSE(lock(true));
  moved.removeLockFile();
  EXPECT_FALSE(fileExists(work + "/qx1.bin.lkr0"));
  EXPECT_TRUE(lock(true));

  const LockFile beside = createLockFile(folder / "data", conf, work, false);
  EXPECT_TRUE(fileExists(folder / "data.lkw0"));
}

TEST(LockFile, OfACrashedProcessIsFree) {
  const TestFolder folder;
  // With both prefixes empty the path stays as it is, so the marker lies beside the file.
  const std::string data = folder / "qx1.bin";
  platform::OtherProcess other([&] {
    const LockFile held = createLockFile(data, "", "", false);
    return pause();
  });
  // The other process needs time to take the marker; asking earlier could get it granted here.
  ASSERT_TRUE(platform::comesTrue([&] { return platform::FileLock::isHeld(data + ".lkw0"); }));
  EXPECT_FALSE(createLockFile(data, "", "", false));
  other.kill();
  ASSERT_TRUE(fileExists(data + ".lkw0"));
  // The kill ran no destructor, so the marker file is still there but held by nobody. This
  // temporary takes it over and removes it on release.
  EXPECT_TRUE(createLockFile(data, "", "", false));
  EXPECT_FALSE(fileExists(data + ".lkw0"));
}

TEST(LockFile, IsGrantedWhereNoneCanBeMade) {
  const TestFolder folder;
  // The folder is missing, so no marker can be made and none is held by another; the caller may go
  // on.
  EXPECT_TRUE(createLockFile(folder / "missing/qx1.bin", "", "", true));
}

}  // namespace
}  // namespace Quellex
