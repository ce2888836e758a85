/*
 * Checks nameServers() with a file that is missing and one with awkward lines.
 */
#include "platform/name_servers.h"

#include "platform/file.h"
#include "platform/test_support.h"

namespace Quellex::platform {
namespace {

using NameServers = UserFolderTest;

TEST_F(NameServers, AreTheIpv4LinesInTheirOrder) {
  EXPECT_TRUE(nameServers(pathOf("resolv.conf")).empty());
  writeFile(
      pathOf("resolv.conf"),
      "# nameserver 9.9.9.9\nsearch example.org\nnameserver 192.0.2.2#near\nnameserver ::1\nnameserver\n"
      "nameserver\t192.0.2.1\r\nsortlist 10.0.0.0");
  EXPECT_EQ(nameServers(pathOf("resolv.conf")), (std::vector<uint32_t>{0xc0000202, 0xc0000201}));
}

}  // namespace
}  // namespace Quellex::platform
