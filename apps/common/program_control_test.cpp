#include "apps/common/program_control.h"

#include <gtest/gtest.h>

#include <cerrno>

namespace Quellex {
namespace {

TEST(ProgramControl, AWarningNamesTheLastError) {
  testing::internal::CaptureStdout();
  errno = EACCES;
  PrintError("The search");
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\n  WARNING: The search failed with error 13 (Permission denied)");
}

}  // namespace
}  // namespace Quellex
