#include "platform/curl_library.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

namespace Quellex::platform {
namespace {

bool loadsWithDescriptors(rlim_t most) {
  rlimit limit{};
  ::getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = most;
  ::setrlimit(RLIMIT_NOFILE, &limit);
  return CurlLibrary::load();
}

// Else a daemon that was crowded at its first fetch would never get rules again.
TEST(CurlLibrary, IsLoadedAfterAFailure) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, which has not loaded it
  EXPECT_EXIT(::_exit(!loadsWithDescriptors(0) && loadsWithDescriptors(256) ? 0 : 1),
              testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace Quellex::platform
