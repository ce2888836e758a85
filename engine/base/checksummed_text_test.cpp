/*
 * Puts whole and broken frames through the check, makes one and opens it again, and compares
 * digests of files with those of texts. Each frame is checked twice: without strip the scrambled
 * bytes must come back exactly, with strip only the answer is compared, since a failed check
 * leaves no useful text.
 */
#include "engine/base/checksummed_text.h"

#include <gtest/gtest.h>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

const SiteSettings kSite;

std::string scrambled(std::string text) {
  scrambleBytes(text, kSite);
  return text;
}

TEST(ChecksummedText, AcceptsOnlyAWholeFrameWithItsDigest) {
  struct Case {
    const char* what;
    std::string text;
    bool valid;
  };
  const std::string body = "rule\r\nEND\r\nrule 2\n";  // the last end marker counts
  const std::string frame = "BEGIN\r\n" + body + "END\r\n";
  const Case cases[] = {
      {"whole", frame + md5Hex(body), true},
      {"blanks around the digest", frame + " \r\n" + md5Hex(body) + "\r\n", true},
      {"empty body", "BEGIN\r\nEND\r\n" + md5Hex(""), true},
      {"bytes before the frame", "x" + frame + md5Hex(body), false},
      {"another body", "BEGIN\r\nx" + body + "END\r\n" + md5Hex(body), false},
      {"upper-case digest", "BEGIN\r\nkEND\r\n8CE4B16B22B58894AA86C421E8759DF3", false},
      {"no digest", frame, false},
      {"no end", "BEGIN\r\n" + body.substr(0, 4), false},
      {"end before the body's offset", "END\r\nBEGIN\r\n", false},
      {"empty", "", false},
  };
  QXLog log;
  for (const Case& c : cases) {
    const std::string stored = scrambled(c.text);
    std::string text = stored;
    EXPECT_EQ(verifyChecksummedText(text, false, log, kSite), c.valid) << c.what;
    EXPECT_EQ(text, stored) << c.what;
    EXPECT_EQ(verifyChecksummedText(text, true, log, kSite), c.valid) << c.what;
  }

  std::string text = makeChecksummedText(body, kSite);
  EXPECT_TRUE(verifyChecksummedText(text, true, log, kSite));
  // The inner END line survives, as only the last one closes the frame.
  EXPECT_EQ(text, body);
}

TEST(ChecksummedText, DigestsFiles) {
  const TestFolder folder;
  // Three reads of 65,536 bytes and a rest of 3,392, so the digest must carry on from block to
  // block.
  const std::string bytes(200'000, 'q');
  ASSERT_TRUE(writeStringToFile(bytes, folder / "file"));
  EXPECT_EQ(md5HexOfFile(folder / "file"), md5Hex(bytes));
  // The well-known digest of no bytes ties the result to MD5 itself; the line above only shows
  // that file and text agree.
  EXPECT_EQ(md5Hex(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(md5HexOfFile(folder / "missing"), "");
  // A folder gives an empty text as well, whether opening or reading it fails.
  EXPECT_EQ(md5HexOfFile(folder.path()), "");
}

}  // namespace
}  // namespace Quellex
