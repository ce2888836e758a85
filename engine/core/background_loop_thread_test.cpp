/*
 * Runs real loops and lets events, not sleeps, tell when enough has happened.
 */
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

  // stop() has joined the thread, so the plain counters can be read. It also let the tick under
  // way finish, so each turn of the last task had a failure before it.
  EXPECT_EQ(failures, turns);
  EXPECT_EQ(switchedOff, 0);
}

TEST(BackgroundLoop, ATaskMayRunAtTheStartAndItsIntervalShortensTheTick) {
  const Published<EngineSettings> settings;
  QXLog log;
  platform::Event first, second;
  int hourly = 0;

  // Declared after the events and the counter, so that the destructors join the threads before
  // those go.
  BackgroundLoop atOnce(settings, log), often(settings, log);
  auto anHour = [](const EngineSettings&) { return 3600; };
  // The tick and both intervals are an hour; `first` is set without that wait because of its
  // atStart.
  atOnce.start(
      {{"later", anHour, [&](auto&) { ++hourly; }}, {"first", anHour, [&](auto&) { first.set(); }, true}}, 1h,
      [] { return true; });
  often.start({{"second", [](const EngineSettings&) { return 1; }, [&](auto&) { second.set(); }}}, 1h,
              [] { return true; });
  EXPECT_TRUE(first.wait(60s));
  EXPECT_TRUE(second.wait(60s));
  atOnce.stop();
  EXPECT_EQ(hourly, 0);
}

}  // namespace
}  // namespace Quellex
