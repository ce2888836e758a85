/*
 * Runs SenderLists and file_stamp() on real files in a test folder. The list tests write or link
 * the files by hand, read them with load() and judge the result by check() or by what save()
 * leaves on disk. The stamp test compares stamps taken before, between and after writes to one
 * file.
 */
#include "apps/common/sender_lists.h"

#include <filesystem>
#include <fstream>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "gtest/gtest.h"

namespace Quellex {
namespace {

TEST(SenderLists, TheFirstListedAddressDecides) {
  const TestFolder folder;
  // The entries differ in form on purpose: a byte order mark and a dot in front, an "@", a tab,
  // words after the address, a CRLF end, and a last line with no end at all.
  writeStringToFile(
      "\xEF\xBB\xBF.first.example\n"
      "# friends\n"
      "   # indented comment\n"
      "@Friends.example\r\n"
      "\tann@shop.example  since May\n"
      "both@x.example\n"
      "org",
      folder / "approved_senders");
  writeStringToFile("bad@friends.example\nBOTH@x.example\nshop.example\n", folder / "blocked_senders");
  writeStringToFile("Me@home.example\n", folder / "quellexme.txt");
  SenderLists lists;
  lists.load(folder.path());

  using enum SenderLists::Verdict;
  struct Case {
    std::vector<std::string> addresses;
    SenderLists::Verdict verdict;
  };
  const Case cases[] = {
      {{}, none},
      {{"carl@friends.example"}, approved},
      {{"carl@first.example"}, approved},
      {{"Carl@Mail.FRIENDS.example"}, approved},
      {{"bad@friends.example"}, blocked},
      {{"ann@shop.example"}, approved},
      {{"bob@eu.shop.example"}, blocked},
      {{"both@x.example"}, approved},
      {{"anyone@any.org"}, approved},
      {{"carl@notfriends.example"}, none},
      {{"friends.example.evil@x.test"}, none},
      {{"no address", "bad@friends.example", "ann@shop.example"}, blocked},
  };
  for (const Case& c : cases)
    EXPECT_EQ(lists.check(c.addresses), c.verdict) << testing::PrintToString(c.addresses);
  EXPECT_TRUE(lists.my_addresses().contains("me@home.example"));

  // Loading again must empty both lists: if only the approved one went, the blocked shop.example
  // would now decide.
  lists.load(folder / "missing");
  EXPECT_EQ(lists.check({"ann@shop.example"}), none);
}

TEST(SenderLists, EntriesStayAsTheyAreWritten) {
  const TestFolder folder;
  // One domain in three spellings: ü as the single byte FC, ü as this source encodes it, and the
  // xn-- form. Each must find the others.
  writeStringToFile("ann@M\xFCller.example\neve@müller.example\n", folder / "approved_senders");
  writeStringToFile("bob@xn--mller-kva.example\n", folder / "blocked_senders");
  SenderLists lists;
  lists.load(folder.path());
  using enum SenderLists::Verdict;
  for (const char* sender : {"ann@xn--mller-kva.example", "Eve@Müller.example"}) {
    EXPECT_EQ(lists.check({sender}), approved) << sender;
  }
  // Approving bob in another spelling must also take his xn-- entry off the blocked list, which is
  // why that file ends up empty.
  lists.add("bob@m\xFCller.example", SenderLists::Mode::approve);
  EXPECT_EQ(lists.check({"bob@xn--mller-kva.example"}), approved);
  EXPECT_EQ(lists.save(folder.path()), "");
  EXPECT_EQ(readFile(folder / "approved_senders"),
            "ann@m\xFCller.example\r\nbob@m\xFCller.example\r\neve@müller.example\r\n");
  EXPECT_EQ(readFile(folder / "blocked_senders"), "");
}

TEST(SenderLists, WhatIsSavedMeansWhoCounted) {
  const TestFolder folder;
  writeStringToFile(
      "\xA0 shop.example\n"
      "\u3000 @friends.example and \"theirs\"\n"
      "\u00A0\tAnn Lee <ann@x.example>\n"
      "Bob <#bob@x.example>\n"
      "@.never.example\n"
      "; off.example\n",
      folder / "approved_senders");
  // The first round reads the text above, the later ones what save() made of it. A new object each
  // time lets nothing survive except through the files.
  for (int saves = 0; saves < 3; ++saves) {
    SenderLists lists;
    lists.load(folder.path());
    for (const char* sender : {"a@shop.example", "a@friends.example", "ann@x.example", "#bob@x.example"})
      EXPECT_EQ(lists.check({sender}), SenderLists::Verdict::approved) << sender << " after saves: " << saves;
    for (const char* sender : {"a@never.example", "a@off.example", "lee@x.example"})
      EXPECT_EQ(lists.check({sender}), SenderLists::Verdict::none) << sender << " after saves: " << saves;
    lists.save(folder.path());
  }
}

TEST(SenderLists, AListThatIsKeptElsewhereStaysThere) {
  const TestFolder folder, elsewhere;
  // The link's target doesn't exist yet. Were the link itself replaced on saving, nothing would
  // appear in the other folder.
  std::filesystem::create_symlink(elsewhere / "blocked", folder / "blocked_senders");
  SenderLists lists;
  lists.load(folder.path());
  lists.add("ann@x.example", SenderLists::Mode::block);
  EXPECT_EQ(lists.save(folder.path()), "");
  EXPECT_EQ(readFile(elsewhere / "blocked"), "ann@x.example\r\n");
}

TEST(FileStamp, TellsAFileThatIsStillBeingCopied) {
  const TestFolder folder;
  const std::string path = folder / "quellex.conf";
  EXPECT_EQ(file_stamp(path), FileStamp());
  std::ofstream copy(path);
  // Without the flush the bytes could stay in the stream's buffer, where no stamp sees them.
  copy << "half" << std::flush;
  const FileStamp half = file_stamp(path);
  EXPECT_EQ(file_stamp(path), half);
  copy << "the rest" << std::flush;  // most likely within the same tick of the clock
  EXPECT_NE(file_stamp(path), half);
}

}  // namespace
}  // namespace Quellex
