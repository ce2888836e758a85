#include "apps/common/silent_settings.h"
#include "engine/api/qxcore.h"
#include "engine/base/test_folder.h"
#include "gtest/gtest.h"

namespace Quellex {
namespace {

// What isn't passed on would otherwise be another value in the window than in the engine.
TEST(SilentSettings, AreTheEnginesOwnWhereItIsNotTold) {
  const TestFolder folder;
  void* engine = QX_constructor("", folder.path().c_str());
  int compared = 0;
  for (const SilentSetting& silent : silentSettings()) {
    char value[100] = "";
    unsigned length = sizeof value;
    const std::string name = std::string(silent.key) + "_value";
    if (silent.isPassedOn || QX_getOption(engine, name.c_str(), value, &length) != QX_OK) continue;
    EXPECT_EQ(silent.value, value) << silent.key;
    ++compared;
  }
  EXPECT_GT(compared, 10);
  QX_destructor(engine);
}

}  // namespace
}  // namespace Quellex
