/*
 * Builds a small message file in memory, writes it to the test folder and checks what CDbx makes
 * of it. Store starts as an intact file, and the damaged cases change a few of its numbers with
 * set(). The fixture's open() writes the bytes, opens them with a new reader and returns the ids,
 * or nothing when the file is refused. The reader stays in dbx_, so a test can go on to ask it for
 * texts, errors and changes.
 */
#include "gui/boxsweep/store/dbx.h"

#include <gmock/gmock.h>

#include "gui/common/test_support.h"

namespace Quellex {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::HasSubstr;

// A message file, byte by byte. Its index has the ids 1 (left child), 2, 3 (the child of 2) and 4.
struct Store {
  static constexpr int kRoot = 0x100, kLeft = 0x140, kChild = 0x180;
  // The parts must not overlap: record(4) takes 0x300 to 0x33F, below kBlock, and the four bytes
  // of text in the last block end at 0x434, exactly where the file ends.
  static constexpr int kRecords = 0x200, kRecordSize = 0x40, kBlock = 0x400, kLastBlock = 0x420;
  static int record(int id) { return kRecords + id * kRecordSize; }

  Store() {
    put(0, "\xCF\xAD\x12\xFE\xC5\xFD\x74\x6F\x66\xE3\xD1\x11\x9A\x4E\x00\xC0"sv);
    set(0xC4, 4).set(0xE4, kRoot);
    set(kRoot + 8, kLeft).set(kRoot + 0x10, 2 << 8).set(kRoot + 0x14, 1);
    set(kRoot + 0x18, record(2)).set(kRoot + 0x1C, kChild).set(kRoot + 0x20, 1).set(kRoot + 0x24, record(4));
    set(kLeft + 0x10, 1 << 8).set(kLeft + 0x18, record(1));
    set(kChild + 0x10, 1 << 8).set(kChild + 0x18, record(3));
    // The table of these records has one entry, the id. For id 2 it is 0x280, where 0x80 marks a
    // value that is kept in the entry itself.
    for (int id = 1; id <= 3; ++id)
      set(record(id) + 4, 4).set(record(id) + 8, 1 << 16).set(record(id) + 12, 0x80 | id << 8);

    // Id, two places of the text, date, subject, and a sender without its zero.
    set(record(4) + 4, 24 + 18).set(record(4) + 8, 6 << 16);
    // Without the 0x80 the number is a distance from record(4) + 36. The subject at 12 ends with
    // its zero, but the sender at 15 ends only with the record, after 18 bytes, so the XXX must
    // not be read.
    put(record(4) + 12,
        "\x80\4\0\0"
        "\x84\1\0\0"
        "\x04\0\0\0"
        "\x12\4\0\0"
        "\x08\x0C\0\0"
        "\x0E\x0F\0\0"sv);
    set(record(4) + 36, kBlock)
        .put(record(4) + 40,
             "\x00\x86\xED\x44\x23\x04\xC4\x01"
             "\xE4"
             "b\0a@bXXX"sv);
    set(kBlock + 8, 3).set(kBlock + 12, kLastBlock).put(kBlock + 16, "oneXX");
    set(kLastBlock + 8, 4).put(kLastBlock + 16, "\0two"sv);
  }

  Store& put(size_t at, std::string_view text) {
    bytes.replace(at, text.size(), text);
    return *this;
  }
  // The lowest byte comes first, so 2 << 16 is written as 00 00 02 00.
  Store& set(size_t at, int32_t number) {
    for (int i = 0; i < 4; ++i) bytes[at + i] = static_cast<char>(number >> 8 * i);
    return *this;
  }

  std::string bytes = std::string(0x434, '\0');
};

class Dbx : public InstallFolderTest {
 protected:
  // The ids in the reader's order; nothing when the file is refused.
  std::optional<std::vector<int>> open(const Store& store, const ScanLimit& limit = {}) {
    // The name differs in case from the one that is opened, so each call also relies on the search
    // that ignores case.
    write("Mail.dbx", store.bytes);
    dbx_ = CDbx();
    if (!dbx_.openFile(pathOf("mail.DBX"), limit)) return std::nullopt;
    std::vector<int> ids;
    for (const CDbx::Item item : dbx_.EMails()) ids.push_back(item.Id);
    return ids;
  }

  CDbx dbx_;
};

TEST_F(Dbx, ReadsRecordsAndTexts) {
  ASSERT_THAT(open(Store()), testing::Optional(ElementsAre(4, 3, 2, 1)));
  const CEmail email = dbx_.readEmail(dbx_.EMails()[0]);
  EXPECT_EQ(email.Subject, "äb");
  EXPECT_EQ(email.SenderEMail, "a@b");
  EXPECT_EQ(secondsSince1970(*email.MailDate), 1'078'650'300);
  EXPECT_EQ(fileTimeToString(*email.MailDate), "2004-03-07 09:05:00");
  EXPECT_EQ(dbx_.getBody(email.DataOffset, 100), "one\0two"s);
  EXPECT_EQ(dbx_.getBody(email.DataOffset, 2), "on");
  EXPECT_EQ(dbx_.readEmail(dbx_.item(4), true).Body, "one\0two"s);
  EXPECT_THROW(dbx_.item(5), RaisedError);

  // Record 3 has no place of a text, which gives an empty body and no exception.
  EXPECT_EQ(dbx_.getBody(dbx_.readEmail(dbx_.EMails()[1]).DataOffset, 100), "");
  EXPECT_THAT(read("console.txt"), HasSubstr("CString::getBytes Error -2147220992 : Index out of bounds"));
  EXPECT_EQ(fileTimeToString(0), "1601-01-01 00:00:00");
  EXPECT_EQ(fileTimeToString(UINT64_MAX), "0000-00-00 00:00:00");

  EXPECT_FALSE(dbx_.hasChanged());
  // The same bytes again still count as a change, since it is not the contents that are compared.
  write("Mail.dbx", Store().bytes);
  EXPECT_TRUE(dbx_.hasChanged());
}

TEST_F(Dbx, DamagedIndexesAndRecords) {
  using Ids = std::vector<int>;
  // The count at 0xC4 must be reached. With 3 the walk takes 1, 2 and 3 and leaves out 4; with 5
  // the file is refused. A child outside the file is passed over, so the count of 3 is still met
  // by 1, 2 and 4. The date moved to 11 would end at 19, one byte past the record's 18.
  const struct {
    const char* name;
    Store store;
    std::optional<Ids> ids;
  } cases[] = {
      {"no records", Store().set(0xC4, 0), Ids{}},
      {"more entries than the count", Store().set(0xC4, 3), Ids{3, 2, 1}},
      {"fewer entries", Store().set(0xC4, 5), {}},
      {"a count beyond the file", Store().set(0xC4, INT32_MAX), {}},
      {"a negative count", Store().set(0xC4, -1), {}},
      {"a child outside", Store().set(0xC4, 3).set(Store::kRoot + 0x1C, 1 << 30), Ids{4, 2, 1}},
      {"a circle of nodes", Store().set(Store::kLeft + 8, Store::kRoot).set(Store::kLeft + 0x14, 1),
       Ids{4, 3, 2, 1}},
      {"one id twice", Store().set(Store::record(1) + 12, 0x80 | 2 << 8), {}},
      {"a record beyond the end", Store().set(Store::record(1) + 4, 0x400), {}},
      {"a table longer than its record", Store().set(Store::record(1) + 8, 2 << 16), {}},
      {"a date outside its record", Store().set(Store::record(4) + 24, 0x12 | 11 << 8), {}},
      {"another kind of file", Store().set(4, 0x6F74FDC7), {}},
  };
  for (const auto& c : cases) EXPECT_EQ(open(c.store), c.ids) << c.name;
  EXPECT_THAT(read("console.txt"), HasSubstr("openFile() Error -2147220991 : "));
  EXPECT_THAT(read("console.txt"), HasSubstr("getIndexes() Error "));
}

TEST_F(Dbx, DamagedChains) {
  // An empty block is passed over, but a length beyond the file or a circle loses the whole text,
  // even the "one" that was readable. A length of 5 in the last block is one byte too many.
  const std::pair<Store, std::string> cases[] = {
      {Store().set(Store::kBlock + 8, 0), "\0two"s},
      {Store().set(Store::kBlock + 8, 0xffff), ""},
      {Store().set(Store::kLastBlock + 8, 5), ""},
      {Store().set(Store::kLastBlock + 12, Store::kBlock), ""},
  };
  for (const auto& [store, text] : cases) {
    ASSERT_TRUE(open(store));
    EXPECT_EQ(dbx_.getBody(Store::kBlock, 100), text);
    EXPECT_EQ(dbx_.ErrNo(), text.empty() ? CDbx::unreadableText : CDbx::noError);
  }
}

TEST_F(Dbx, TheScanLimit) {
  std::string told;
  // A file of exactly the limit is taken, and one byte less refuses it. The message names the path
  // as it was asked for.
  ScanLimit limit{.bytes = std::ssize(Store().bytes),
                  .ToList = [&](const std::string& line) { told = line; }};
  EXPECT_TRUE(open(Store(), limit));
  --limit.bytes;
  EXPECT_FALSE(open(Store(), limit));
  EXPECT_EQ(told, pathOf("mail.DBX") + " larger than scan limit.");
}

}  // namespace
}  // namespace Quellex
