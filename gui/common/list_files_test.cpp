#include "gui/common/list_files.h"

#include <sys/resource.h>

#include "gmock/gmock.h"
#include "gui/common/test_support.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(SortedList, OrdersTextsWithoutCaseAndNumbersByValue) {
  SortedList<int> texts(KeyOrder::text);
  for (const char* key : {"b", "A", "c", "B"}) texts.Add(key, texts.Count() + 1);
  EXPECT_THAT(texts.keys(), ElementsAre("A", "b", "B", "c"));
  texts.SetItem("C", 9);
  texts.SetItem("absent", 9);
  texts.Remove("B");
  texts.RemoveTop();
  EXPECT_THAT(texts.Items(), ElementsAre(1, 9));
  EXPECT_THROW(texts.SortMode(KeyOrder::numeric), RaisedError);

  SortedList<int> numbers;
  for (const char* key : {"10", "9", "100"}) numbers.Add(key, 1);
  EXPECT_THROW(numbers.Add("abc"), RaisedError);
  EXPECT_THROW(numbers.Exists("nan"), RaisedError);
  EXPECT_EQ(numbers.Item("abc"), 0);
  EXPECT_TRUE(numbers.Exists("10.0"));
  EXPECT_THAT(numbers.keys(), ElementsAre("9", "10", "100"));
}

class ListFilesTest : public InstallFolderTest {
 protected:
  AddressList loaded() {
    AddressList list(user_);
    list.FileLocation(pathOf(kFile));
    list.Load();
    return list;
  }

  static constexpr const char* kFile = "conf/approved_senders";
};

TEST_F(ListFilesTest, ReadsAnyLineEndAndWritesInOrder) {
  write(kFile, "  Zoe@X \n\n   \r# a@b\r\nann\xe9@y");
  AddressList list = loaded();
  EXPECT_THAT(list.Entries(), ElementsAre("# a@b", "anné@y", "zoe@x"));
  list.Save(" ");
  EXPECT_EQ(read(kFile), "# a@b\r\nann\xe9@y\r\nzoe@x\r\n");

  const FileStamp stamp = file_stamp(pathOf(kFile));
  list.Add("ZOE@x");
  list.Remove("a@b");
  EXPECT_THAT(user_.texts, ElementsAre("Entry is already on the list"));
  EXPECT_EQ(file_stamp(pathOf(kFile)), stamp);

  write("other", "Zoe@x\n");
  list.Import(pathOf("other"));
  list.Change({"# a@b"}, {"new", "new"});
  list.Save(pathOf("other"));
  EXPECT_EQ(read("other"), "ann\xe9@y\r\nnew\r\nzoe@x\r\nzoe@x\r\n");
  list.Change(list.Entries(), {});
  EXPECT_EQ(read(kFile), "");
}

TEST_F(ListFilesTest, EverySpellingOfASenderIsOneEntry) {
  write(kFile,
        "\xEF\xBB\xBF@Work.example\r\n# work.example\r\n.shop.example\r\nann@x.example my sister\r\n"
        "ann@m\xFCller.example\xA0\r\neve@müller.example\r\n");
  AddressList list = loaded();
  for (const char* entry :
       {"work.example", "@WORK.example", "@shop.example", "Ann@x.example", "# work.example",
        "ann@xn--mller-kva.example", "eve@xn--mller-kva.example", "Eve@Müller.example"})
    EXPECT_TRUE(list.Exists(entry)) << entry;
  for (const char* entry : {"work.exampl", "x.example", "# shop.example"})
    EXPECT_FALSE(list.Exists(entry)) << entry;

  list.Change({"work.example", "ann@x.example", "ann@müller.example"}, {"shop.example", "@new.example"});
  EXPECT_EQ(read(kFile), "# work.example\r\neve@müller.example\r\n@new.example\r\n.shop.example\r\n");
}

TEST_F(ListFilesTest, ALineThatIsSwitchedOffStaysSo) {
  write(kFile, "; ann@x.example\r\n//bob@x.example\r\n");
  AddressList list = loaded();
  EXPECT_FALSE(list.Exists("ann@x.example"));
  list.Change({"bob@x.example"}, {"ann@x.example"});
  EXPECT_EQ(read(kFile), "//bob@x.example\r\n; ann@x.example\r\nann@x.example\r\n");
}

TEST_F(ListFilesTest, ProgramsThatAddAtOnceLoseNothing) {
  constexpr int kEach = 40;
  AddressList watcher = loaded();
  platform::OtherProcess launcher([&] {
    for (int i = 0; i < kEach; ++i) {
      const platform::FileLock lock = lock_list_files(pathOf("conf"));
      SenderLists lists;
      lists.load(pathOf("conf"));
      lists.add("a" + std::to_string(i), SenderLists::Mode::approve);
      lists.save(pathOf("conf"));
    }
    return 0;
  });
  AddressList list = loaded();
  for (int i = 0; i < kEach; ++i) list.Add("b" + std::to_string(i));
  ASSERT_EQ(launcher.exitCode(), 0);
  EXPECT_TRUE(watcher.reloadIfChanged());
  EXPECT_FALSE(watcher.reloadIfChanged());
  EXPECT_EQ(watcher.Count(), 2 * kEach);
}

TEST_F(ListFilesTest, AFileThatIsKeptElsewhereStaysThere) {
  std::filesystem::create_symlink("../senders", pathOf(kFile));
  AddressList list = loaded();
  list.Add("b");  // creates it
  list.Add("a");
  EXPECT_EQ(read("senders"), "a\r\nb\r\n");

  std::filesystem::remove(pathOf(kFile));
  std::filesystem::create_symlink("../missing/senders", pathOf(kFile));
  EXPECT_THROW(list.Add("c"), RaisedError);
  EXPECT_TRUE(std::filesystem::is_symlink(pathOf(kFile)));
}

TEST_F(ListFilesTest, AFileThatCannotBeReadIsNeverWritten) {
  std::filesystem::create_symlink("approved_senders", pathOf(kFile));  // a loop, also for root
  AddressList list = loaded();
  EXPECT_THAT(user_.titles, ElementsAre("LoadList Error"));
  EXPECT_THROW(list.Add("a"), RaisedError);
  EXPECT_THROW(list.Save(), RaisedError);
  EXPECT_THROW(list.Save(pathOf("export")), RaisedError);
  EXPECT_TRUE(std::filesystem::is_symlink(pathOf(kFile)));
}

TEST_F(ListFilesTest, AfterAFailedWriteTheListHoldsWhatTheFileHolds) {
  write(kFile, "a\r\n");
  platform::OtherProcess onFullDisk([&] {
    const rlimit limit{4, 4};
    ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &limit);
    AddressList list = loaded();
    try {
      list.Add("too long");
    } catch (const RaisedError&) {
      return list.Count();
    }
    return -1;
  });
  EXPECT_EQ(onFullDisk.exitCode(), 1);
  EXPECT_EQ(read(kFile), "a\r\n");
}

TEST_F(ListFilesTest, AListOfNumbersTellsOfALineThatIsNone) {
  FileList list(user_);
  list.SortMode(KeyOrder::numeric);
  list.FileLocation(pathOf("ids"));
  EXPECT_TRUE(list.LoadList());
  EXPECT_THAT(user_.texts, IsEmpty());
  write("ids", "10\r\n9\r\nx\r\n");
  EXPECT_FALSE(list.LoadList());
  EXPECT_THAT(list.Items(), ElementsAre("9", "10"));
  EXPECT_THAT(user_.texts,
              ElementsAre("-2147221503:Key Invalid: Text keys are invalid when SortMode is Numeric"));
}

}  // namespace
}  // namespace Quellex
