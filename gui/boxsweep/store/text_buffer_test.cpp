/*
 * Checks the edges of the positions that count from 1, the capacity after loading, and transfers
 * with a real FTP server that the last test starts as a child process in its own folder.
 */
#include "gui/boxsweep/store/text_buffer.h"

#include <filesystem>

#include "gui/common/test_support.h"
#include "platform/process.h"

namespace Quellex {
namespace {

using TextBuffer = InstallFolderTest;

TEST_F(TextBuffer, PositionsCountFromOne) {
  const CString text("abcdef");
  // The last two parts are empty: the end 3 lies before the start 4, and position 7 is past the
  // six characters.
  EXPECT_EQ(
      text.subStringVB(3) + "|" + text.subStringVB(2, 4) + "|" + text.subStringVB(4, 3) + text.charAt(7),
      "cdef|bcd|");
  EXPECT_EQ(text.indexOfVB("abc"), 1);
  EXPECT_EQ(text.lastIndexOfVB("xyz"), -1);
  EXPECT_TRUE(text.regionMatches(true, 5, CString("xEF"), 2, 2));
  // Three characters from position 5 would reach 7, so this raises an error where the two above
  // fit.
  EXPECT_THROW(text.regionMatches(true, 5, CString("xEFG"), 2, 3), RaisedError);
  EXPECT_EQ(CString("  a b ").trim().toString() + CString("  ").trim().toString(), "a b");
  EXPECT_EQ(CString("abc").hashCode(), 96354);

  std::string bytes;
  EXPECT_TRUE(text.getBytes(3, 3, bytes));
  // These fail for a start below 1, an end before the start and an end past the text. None of them
  // touches the "c" from the line above.
  EXPECT_FALSE(text.getBytes(0, 3, bytes) || text.getBytes(5, 4, bytes) || text.getBytes(6, 7, bytes));
  EXPECT_EQ(bytes, "c");
}

TEST_F(TextBuffer, FilesAndCapacity) {
  CString text;
  // The sizes fall, so each round also shows that loading doesn't keep the larger capacity of the
  // round before.
  for (const auto& [size, capacity] : {std::pair(70'000, 262'144), {16'384, 65'536}, {4096, 4096}}) {
    ASSERT_TRUE(CString(std::string(size, '\0')).save(pathOf("file")));
    text.loadBinary(pathOf("file"));
    EXPECT_EQ(std::pair(text.length(), text.getCapacity()), (std::pair<int64_t, int64_t>(size, capacity)));
  }
  text.loadBinary(pathOf("missing"));
  EXPECT_EQ(text.length(), 0);
}

TEST_F(TextBuffer, ToAndFromAnFtpServer) {
  // Port 0 lets the system choose a free one. The server passes it on as the target of a link,
  // which appears with its content complete, unlike a file that might be read half written.
  auto server = platform::ChildProcess::start({.words = {"/usr/bin/python3", "-c", R"(
import logging, os
from pyftpdlib import authorizers, handlers, servers
logging.basicConfig(level=logging.ERROR)
users = handlers.FTPHandler.authorizer = authorizers.DummyAuthorizer()
users.add_user("ann", "secret", ".", "elrw")
users.add_user("ftp", "user@quellex.invalid", ".")
server = servers.FTPServer(("127.0.0.1", 0), handlers.FTPHandler)
os.symlink(str(server.address[1]), "port")
server.serve_forever())"},
                                               .folder = pathOf("")});
  ASSERT_TRUE(server);
  // Stops the test if the server ends before it has made the link, instead of waiting forever.
  while (!std::filesystem::is_symlink(pathOf("port")))
    ASSERT_FALSE(server->wait(std::chrono::milliseconds(10)));
  const std::string host = "127.0.0.1:" + std::filesystem::read_symlink(pathOf("port")).string();

  const CString sent(std::string(40'000, 'x') + "\nend\n");
  EXPECT_TRUE(sent.saveFTP(host, "ann", "secret", "text"));
  // The user "ftp" is added without the right to write, so the upload must fail and the later
  // fetch of that name finds nothing.
  EXPECT_FALSE(sent.saveFTP(host, "", "", "/refused"));
  CString fetched;
  fetched.loadFTP(host + "/", "ann", "secret", "/text");
  EXPECT_TRUE(fetched.equals(sent));
  fetched.loadFTP(host, "ann", "secret", "refused");
  EXPECT_EQ(fetched.length(), 0);
  server->kill();
}

}  // namespace
}  // namespace Quellex
