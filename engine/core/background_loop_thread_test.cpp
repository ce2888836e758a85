#include <gtest/gtest.h>

#include <stdexcept>

#include "engine/core/background_loop.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

TEST(BackgroundLoop, ATaskThatThrowsOrIsSwitchedOffCostsNoOtherItsTurn) {
  const Published<EngineSettings> settings;
  QXLog log;
  int failures = 0, switchedOff = 0, turns = 0;
  platform::Event done;

  BackgroundLoop loop(settings, log);
  loop.start({{"failing", nullptr,
               [&](auto&) {
                 ++failures;
                 throw std::runtime_error("no room");
               }},
              {"switched off", [](const EngineSettings&) { return 0; }, [&](auto&) { ++switchedOff; }},
              {"last", nullptr,
               [&](auto&) {
                 if (++turns == 3) done.set();
               }}},
             1ms, [] { return true; });
  ASSERT_TRUE(done.wait(60s));
  loop.stop();

  EXPECT_EQ(failures, turns);
  EXPECT_EQ(switchedOff, 0);
}

}  // namespace
}  // namespace Quellex
