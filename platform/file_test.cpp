#include "platform/file.h"

#include <errno.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "platform/clock.h"
#include "platform/test_support.h"

namespace Quellex::platform {
namespace {

class FileTest : public UserFolderTest {
 protected:
  std::string contentOf(const std::string& path) {
    std::string content;
    return readFile(path, content) ? content : "(unreadable)";
  }
  unsigned permissionsOf(const std::string& path) {
    struct stat status {};
    ::stat(path.c_str(), &status);
    return status.st_mode & 0777;
  }
};

TEST_F(FileTest, ReadsWhatWasWrittenAtAnySize) {
  const std::string path = pathOf("data");
  for (const size_t size : {0, 1, 4096, 16384, 1'000'000}) {
    const std::string content(size, 'x');
    ASSERT_TRUE(writeFile(path, content));
    EXPECT_EQ(contentOf(path), content);
    EXPECT_EQ(fileStatus(path)->size, size);
  }
  EXPECT_EQ(listFolder(home_), std::vector<std::string>{"data"}) << "no sibling is left";
}

TEST_F(FileTest, ReadingReportsWhatIsMissingOrNoFile) {
  std::string content = "old";
  EXPECT_FALSE(readFile(pathOf("missing"), content));
  EXPECT_EQ(errno, ENOENT);
  EXPECT_EQ(content, "");
  EXPECT_FALSE(readFile(home_, content));
  EXPECT_EQ(errno, EISDIR);
}

TEST_F(FileTest, ReplacementKeepsOldFileUnlessCommitted) {
  const std::string path = pathOf("data");
  ASSERT_TRUE(writeFile(path, "old", kPrivateFile));
  {
    FileReplacement abandoned(path);
    EXPECT_TRUE(abandoned.write("new"));
  }
  {
    FileReplacement failed(path);
    EXPECT_TRUE(failed.write("new"));
    failed.fail();
    EXPECT_FALSE(failed.commit());
  }
  EXPECT_EQ(contentOf(path), "old");
  EXPECT_EQ(listFolder(home_)->size(), 1u);

  ASSERT_TRUE(writeFile(path, "new"));
  EXPECT_EQ(contentOf(path), "new");
  EXPECT_EQ(permissionsOf(path), kPrivateFile) << "a private file stays private";
  EXPECT_FALSE(writeFile(pathOf("missing/data"), "new"));
  ASSERT_EQ(::mkfifo(pathOf("pipe").c_str(), kPrivateFile), 0);
  EXPECT_FALSE(writeFile(pathOf("pipe"), "new"));
  EXPECT_TRUE(std::filesystem::is_fifo(pathOf("pipe")));
}

TEST_F(FileTest, FailedReplaceLeavesTheTarget) {
  const std::string path = pathOf("data");
  ASSERT_TRUE(writeFile(path, "old"));
  EXPECT_FALSE(replaceFile(pathOf("missing"), path));
  EXPECT_FALSE(copyFile(pathOf("missing"), path));
  EXPECT_EQ(contentOf(path), "old");
  ASSERT_TRUE(writeFile(pathOf("new"), "new"));
  EXPECT_TRUE(copyFile(pathOf("new"), path));
  EXPECT_EQ(contentOf(path), "new");
}

TEST_F(FileTest, ChangeStampIsTheTimeOfTheLastWrite) {
  const std::string path = pathOf("data");
  EXPECT_EQ(changeStamp(path), 0);
  ASSERT_TRUE(writeFile(path, "1"));
  constexpr int64_t kTenSeconds = 100'000'000;
  EXPECT_NEAR(static_cast<double>(changeStamp(path)), static_cast<double>(wallTicks()), kTenSeconds);
}

TEST_F(FileTest, TellsWhyAFolderCantBeCreated) {
  ASSERT_EQ(::chmod(home_.c_str(), 0555), 0);
  OtherProcess other([this] {
    if (::geteuid() == 0 && ::seteuid(65534) != 0) return -1;  // root may write everywhere
    return createFolders(pathOf("a/b")) ? 0 : errno;
  });
  EXPECT_EQ(other.exitCode(), EACCES);
}

TEST_F(FileTest, AFolderIsOursWhenNobodyElseHasASay) {
  const std::string folder = pathOf("shared/own"), link = pathOf("link");
  ASSERT_TRUE(createFolders(folder));
  ASSERT_EQ(::symlink(folder.c_str(), link.c_str()), 0);
  EXPECT_EQ(ownFolder(link), std::filesystem::canonical(folder));
  for (const unsigned permissions : {0777u, 01777u, 0775u}) {
    ::chmod(folder.c_str(), permissions);
    EXPECT_FALSE(ownFolder(folder)) << permissions;
  }
  ::chmod(folder.c_str(), 0755);
  ::chmod(pathOf("shared").c_str(), 01777);
  EXPECT_TRUE(ownFolder(folder)) << "nobody may rename it";
  ::chmod(pathOf("shared").c_str(), 0777);
  EXPECT_FALSE(ownFolder(folder));
  EXPECT_EQ(ownFolder("/").has_value(), ::geteuid() == 0);
  EXPECT_FALSE(ownFolder(pathOf("missing")));
}

TEST_F(FileTest, FollowsOwnLinksToTheirEnd) {
  ASSERT_TRUE(createFolders(pathOf("conf")) && createFolders(pathOf("sync/deep")));
  const struct {
    std::string link, to, end;
  } cases[] = {
      {"conf/whole", pathOf("sync/a"), "sync/a"}, {"conf/relative", "../sync/b", "sync/b"},
      {"conf/twice", "relative", "sync/b"},       {"conf/folder", "../sync/deep", "sync/deep"},
      {"conf/behind", "folder/../c", "sync/c"},   {"conf/nowhere", "../missing/d", "missing/d"},
  };
  for (const auto& c : cases) {
    ASSERT_EQ(::symlink(c.to.c_str(), pathOf(c.link).c_str()), 0);
    const std::string place = behindOwnLinks(pathOf(c.link));
    EXPECT_EQ(std::filesystem::weakly_canonical(place), std::filesystem::weakly_canonical(pathOf(c.end)));
    EXPECT_FALSE(std::filesystem::is_symlink(place)) << c.link;
  }
  EXPECT_EQ(behindOwnLinks(pathOf("conf/plain")), pathOf("conf/plain"));
  EXPECT_FALSE(writeFile(behindOwnLinks(pathOf("conf/nowhere")), "lost"));

  if (::geteuid() != 0) return;
  ASSERT_EQ(::lchown(pathOf("conf/whole").c_str(), 65534, 65534), 0);
  EXPECT_EQ(behindOwnLinks(pathOf("conf/whole")), pathOf("conf/whole")) << "another user's";
}

TEST_F(FileTest, FindsNamesInAnotherCase) {
  ASSERT_TRUE(createFolders(pathOf("Conf/Lists")));
  ASSERT_TRUE(writeFile(pathOf("Conf/Lists/Approved"), ""));
  ASSERT_TRUE(writeFile(pathOf("Conf/Lists/approveD"), ""));
  const std::pair<const char*, const char*> cases[] = {
      {"Conf/Lists/approveD", "Conf/Lists/approveD"},  // as written wins
      {"conf/lists/APPROVED", "Conf/Lists/Approved"},  // else the first
      {"conf/LISTS/New.txt", "Conf/Lists/New.txt"},    // what is missing stays as given
      {"conf/none/Lists", "Conf/none/Lists"},         {"conf/lists/", "Conf/Lists/"},
  };
  for (const auto& [asked, found] : cases) EXPECT_EQ(findIgnoringCase(pathOf(asked)), pathOf(found));
}

TEST_F(FileTest, LockEndsWithItsHolder) {
  const std::string path = pathOf("marker");
  EXPECT_FALSE(FileLock::isHeld(path));
  {
    OtherProcess holder([&] {
      const FileLock lock = FileLock::tryAcquire(path);
      ::pause();
      return 0;
    });
    ASSERT_TRUE(comesTrue([&] { return FileLock::isHeld(path); }));
    EXPECT_FALSE(FileLock::tryAcquire(path));
    EXPECT_EQ(errno, EAGAIN);
  }  // killed here
  FileLock lock = FileLock::tryAcquire(path);
  ASSERT_TRUE(lock);
  EXPECT_FALSE(FileLock::tryAcquire(path)) << "holders in one process exclude each other too";
  lock.removeAndRelease();
  EXPECT_FALSE(fileStatus(path));
}

TEST_F(FileTest, OnlyItsOwnerCanHoldALock) {
  ASSERT_TRUE(writeFile(pathOf("older"), "", 0666));
  for (const char* name : {"new", "older"}) {
    for (const auto take : {&FileLock::acquire, &FileLock::tryAcquire, &FileLock::share}) {
      EXPECT_TRUE(take(pathOf(name)));
      EXPECT_EQ(permissionsOf(pathOf(name)), kPrivateFile) << name;
      ::chmod(pathOf(name).c_str(), 0644);
    }
  }
}

TEST_F(FileTest, OneHolderAtATimeAlsoWhenTheFileIsRemovedInBetween) {
  const std::string path = pathOf("marker");
  const std::string inside = pathOf("inside");
  const auto compete = [&] {
    for (int i = 0; i < 300; ++i) {
      FileLock lock = FileLock::acquire(path);
      if (!lock || !openFile(inside, Access::createNew) || !removeFile(inside)) return 1;
      if (i % 2 == 0) {
        lock.removeAndRelease();
      }
    }
    return 0;
  };
  OtherProcess first(compete);
  OtherProcess second(compete);
  OtherProcess third(compete);
  EXPECT_EQ(first.exitCode() + second.exitCode() + third.exitCode(), 0);
}

}  // namespace
}  // namespace Quellex::platform
