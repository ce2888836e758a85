/*
 * Compares fileVersion with the known version of a built program, and expects nothing from a cut
 * copy, a missing file, a folder and a system program.
 */
#include "platform/version_note.h"

#include "platform/file.h"
#include "platform/test_support.h"

namespace Quellex::platform {
namespace {

using VersionNoteTest = UserFolderTest;

TEST_F(VersionNoteTest, OnlyAFileOfOursHasAVersion) {
  EXPECT_EQ(fileVersion(PROGRAM_WITH_VERSION), (FileVersion{6, 0, 0, 0}));
  std::string program;
  // The first 700 bytes still hold the ELF header, so the copy passes the magic test.
  ASSERT_TRUE(readFile(PROGRAM_WITH_VERSION, program) && writeFile(pathOf("cut"), program.substr(0, 700)));
  for (const std::string& path : {pathOf("cut"), pathOf("missing"), home_, std::string("/bin/sh")}) {
    EXPECT_EQ(fileVersion(path), std::nullopt) << path;
  }
}

}  // namespace
}  // namespace Quellex::platform
