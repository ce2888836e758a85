/*
 * Checks plain and enciphered gzip data files by writing them into a fresh temporary folder and
 * reading them back by line, as a whole and from bytes in memory. The fixture owns the folder, one
 * path in it and the site settings whose key serves both writing and reading. Its read helpers
 * turn a failure into the word "damaged", so that a test compares one value or one list. The
 * damage tests store cut bytes, or change the key, between writing and reading.
 */
#include "engine/base/data_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>
#include <zlib.h>

#include <filesystem>
#include <string>
#include <vector>

#include "engine/base/blowfish.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

using testing::ElementsAre;

constexpr gzbf::Form plain = {};
// Reading ignores the digest flag, so readContent(sealed) still has the 32 digits at its end;
// openDataFile checks and removes them.
constexpr gzbf::Form sealed = {.cipher = true, .digest = true};

// The line "hello" and its digest, as another program wrote them.
const char* const helloFile =
    "36bf917a6ad38b6e1ce93da309aec2047851a63199405392cf1c55dd410833bff0e7ee26ad0fa33e9bbb04b557b01ea592295728"
    "b00d72e0"
    "b95013f775bd6cd3";
// Stands right behind the content's line feed, so reading by line gives it as a line of its own.
const char* const helloDigest = "b1946ac92492d2347c6235b4d2611184";

class DataFile : public testing::Test {
 protected:
  DataFile() {
    // mkdtemp fills in the six X in place, so it needs a writable string.
    std::string pattern = testing::TempDir() + "data_file_XXXXXX";
    folder_ = mkdtemp(pattern.data());
    path_ = folder_ + "/file";
  }
  ~DataFile() override { std::filesystem::remove_all(folder_); }

  // A failed ASSERT leaves only this helper; the calling test runs on with the failure recorded.
  void store(std::string_view bytes) { ASSERT_TRUE(writeStringToFile(bytes, path_)); }
  std::string stored() { return readFile(path_).value_or("no file"); }

  bool writeContent(std::string_view content, gzbf::Form form) {
    // When opening or writing fails, the object goes without close(), and its destructor leaves
    // the old target in place.
    gzbf file(site_);
    return file.openWrite(path_, form) && file.write(content) && file.close();
  }

  std::string readContent(gzbf::Form form) {
    gzbf file(site_);
    // The result can be ignored: after a failed open readAll gives nothing, which comes out as
    // "damaged".
    file.openRead(path_, form);
    return file.readAll().value_or("damaged");
  }

  // Copies each line, since the view is valid only until the next readLine. Lines delivered before
  // a fault stay in the list, with "damaged" behind them.
  std::vector<std::string> lines(gzbf::Form form) {
    std::vector<std::string> all;
    gzbf file(site_);
    file.openRead(path_, form);
    while (const auto line = file.readLine()) all.emplace_back(*line);
    if (!file.close()) all.emplace_back("damaged");
    return all;
  }

  SiteSettings site_;
  std::string folder_;
  std::string path_;
};

// The fixed seed gives the same text in each run, and a shorter text is the beginning of a longer
// one. The first step makes 1103527590; shifted by 16 that is 16838, and modulo the 14 letters 10,
// which picks 'd'. The higher bits are used because the low ones of such a generator repeat after
// few steps.
std::string someText(std::size_t length) {
  std::string text(length, '\0');
  std::uint32_t random = 1;
  for (char& c : text) {
    random = random * 1103515245 + 12345;
    c = "etaoin shrdlu\n"[(random >> 16) % 14];
  }
  return text;
}

// A gzip header that ends with a name of the given length.
std::string gzipWithName(std::string_view content, std::size_t nameLength) {
  std::string bytes(compressBound(content.size()), '\0');
  // Goes in as the room in the buffer and comes back as the size of the compressed data.
  uLongf length = bytes.size();
  compress(reinterpret_cast<Bytef*>(bytes.data()), &length, reinterpret_cast<const Bytef*>(content.data()),
           content.size());
  // Between the two bytes and the checksum of zlib's own wrapper stands the deflate data.
  const std::string header("\x1F\x8B\x08\x1E\0\0\0\0\0\3\4\0xtra", 16);
  // Before the deflate data stand 27 bytes and the name: 16 of fixed header, the name's closing
  // zero, 8 for the comment with its zero, and "cc". The 6 bytes left out are 2 in front and 4
  // behind. No gzip trailer is added, so the reader must manage without one.
  return header + std::string(nameLength, 'n') + '\0' + "comment" + '\0' + "cc" + bytes.substr(2, length - 6);
}

TEST_F(DataFile, ReadsAFileOfAnotherProgram) {
  store(bytesFromHex(helloFile).value());
  EXPECT_THAT(lines(sealed), ElementsAre("hello", helloDigest));
  EXPECT_EQ(openDataFile(stored(), site_), "hello\n");
}

TEST_F(DataFile, ReadsBackWhatItWrote) {
  for (const std::size_t length : {0, 1, 1000, 100'000, 3'000'000}) {
    const std::string content = someText(length);
    for (const gzbf::Form form : {plain, gzbf::Form{.cipher = true}}) {
      ASSERT_TRUE(writeContent(content, form));
      EXPECT_EQ(readContent(form), content);
    }
    ASSERT_TRUE(writeContent(content, sealed));
    EXPECT_EQ(openDataFile(stored(), site_), content);
    // The cipher works on blocks of 8 bytes, so an enciphered file is a multiple of that.
    EXPECT_EQ(stored().size() % 8, 0u);
  }
  ASSERT_TRUE(writeContent("for other tools", plain));
  EXPECT_EQ(gzbfReadFile(path_), "for other tools");
}

// The cipher fills the last block with one to eight bytes.
TEST_F(DataFile, FillsTheLastBlock) {
  for (std::size_t length = 0; length < 20; length++) {
    const std::string content = someText(length);
    ASSERT_TRUE(writeContent(content, plain));
    const std::size_t size = stored().size();
    ASSERT_TRUE(writeContent(content, {.cipher = true}));
    // A plain size of 21 gives 24, with 3 bytes of fill; 24 gives 32, since a full last block is
    // followed by a whole block of fill.
    EXPECT_EQ(stored().size(), size / 8 * 8 + 8);
  }
}

TEST_F(DataFile, GivesLines) {
  const struct {
    const char* content;
    std::vector<std::string> lines;
  } cases[] = {
      {"", {""}},
      {"one", {"one"}},
      {"one\r\n\ntwo\n", {"one\r", "", "two", ""}},
  };
  for (const auto& c : cases) {
    ASSERT_TRUE(writeContent(c.content, plain));
    EXPECT_EQ(lines(plain), c.lines);
  }
  ASSERT_TRUE(writeContent("hello\n", sealed));
  EXPECT_THAT(lines(sealed), ElementsAre("hello", helloDigest));

  // The run of x makes one line of at least 100,000 bytes, which has to come back in one piece.
  const std::string longText = someText(200'000) + std::string(100'000, 'x') + "\n" + someText(50'000);
  ASSERT_TRUE(writeContent(longText, plain));
  std::string joined;
  for (const std::string& line : lines(plain)) joined += line + "\n";
  // The content doesn't end in a line feed, but the loop puts one behind the last line too, hence
  // the extra one here.
  EXPECT_EQ(joined, longText + "\n");
}

TEST_F(DataFile, ReadsAnyGzipHeaderThatFitsTheFirstPiece) {
  // The deflate data begins after 927 bytes here and after 1127 below, so the end of the first
  // piece must lie between the two.
  store(gzipWithName("content", 900));
  EXPECT_EQ(readContent(plain), "content");
  store(gzipWithName("content", 1100));
  EXPECT_EQ(readContent(plain), "damaged");
}

TEST_F(DataFile, TellsDamage) {
  EXPECT_EQ(readContent(plain), "damaged");  // no such file
  EXPECT_THAT(lines(sealed), ElementsAre("damaged"));

  ASSERT_TRUE(writeContent(someText(5000), sealed));
  const std::string whole = stored();
  EXPECT_EQ(readContent(plain), "damaged");
  // Flipping one bit of the key must be enough to make the file unreadable; the second flip
  // restores it for the checks below.
  site_.dataFileKey[0] ^= 1;
  EXPECT_EQ(readContent(sealed), "damaged");
  site_.dataFileKey[0] ^= 1;

  // Cut anywhere but in the fill and gzip's own checksum.
  for (std::size_t length = 0; length < whole.size() - 16; length++) {
    EXPECT_FALSE(openDataFile(whole.substr(0, length), site_)) << length;
  }
  // Half the file, rounded down to whole cipher blocks: 200 bytes would give 96. No block is
  // broken, so the unfinished gzip stream has to reveal the cut.
  store(whole.substr(0, whole.size() / 16 * 8));
  EXPECT_EQ(readContent(sealed), "damaged");

  // A digest of other content: the container reads it, openDataFile refuses it.
  ASSERT_TRUE(writeContent(std::string("hallo") + helloDigest, {.cipher = true}));
  EXPECT_EQ(readContent(sealed), std::string("hallo") + helloDigest);
  EXPECT_FALSE(openDataFile(stored(), site_));
}

TEST_F(DataFile, AFailedWriteKeepsTheOldFileAndSaysSo) {
  ASSERT_TRUE(writeContent("old", plain));
  {
    gzbf abandoned(site_);
    ASSERT_TRUE(abandoned.openWrite(path_, plain));
    EXPECT_TRUE(abandoned.write("half of the new"));
  }
  EXPECT_EQ(readContent(plain), "old");

  // Has no key, so a form with cipher is refused at openWrite, and that failure must last through
  // write and close.
  gzbf unkeyed;
  EXPECT_FALSE(unkeyed.openWrite(path_, sealed));
  EXPECT_FALSE(unkeyed.write("in the clear?"));
  EXPECT_FALSE(unkeyed.close());
  EXPECT_EQ(readContent(plain), "old");

  // The target can't be replaced: a folder with something in it stands there.
  std::filesystem::create_directories(folder_ + "/taken/inside");
  gzbf file(site_);
  ASSERT_TRUE(file.openWrite(folder_ + "/taken", plain));
  EXPECT_TRUE(file.write("new"));
  // Opening and writing touch only the new file; the target is replaced in close, so the trouble
  // shows up here first.
  EXPECT_FALSE(file.close());
  EXPECT_TRUE(file.failed());
  // Nothing is left behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 2);
}

}  // namespace
}  // namespace Quellex
