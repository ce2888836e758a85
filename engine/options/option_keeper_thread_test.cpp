/*
 * Runs a reader, a reloader, an initialiser and two setters against one engine, then checks what
 * is left in its settings. The setters and the initialiser do a fixed amount of work, while the
 * reader and the reloader loop until told to stop. Reading and reloading thus go on for as long as
 * values are being set.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/options/test_engine.h"

namespace Quellex {
namespace {

// Each value that a thread sets must survive the reloads that run meanwhile, and a
// reader must see whole records and wait for nobody.
TEST(OptionKeeperThreads, NoValueIsLostBetweenReloads) {
  TestEngine engine;
  ASSERT_TRUE(writeStringToFile("max_content_score=99\nno sign", engine.folder / "quellex_dbg.conf"));
  engine.initialise();
  engine.options.overrides().parse_line(
      {"+", "opt", "max_phish_count", "function option_eval(a) return 4 end"});
  engine.options.reload();

  std::atomic<bool> stop{false};
  std::thread reader([&] {
    while (!stop) {
      const auto settings = engine.settings();
      EXPECT_EQ(settings->analysis.homeCountries.empty(), settings->analysis.home_country_list.empty());
      EXPECT_NE(engine.get("max_phish_count_realvalue"), "2");
    }
  });
  std::thread reloader([&] {
    while (!stop) {
      engine.options.reload();
      engine.options.reloadOptions();
    }
  });
  std::thread initialiser([&] {
    for (int i = 0; i < 10; ++i) engine.options.initialise();
  });
  const auto setMany = [&](const char* name) {
    for (int i = 1; i <= 300; ++i) engine.options.setOption(name, std::to_string(i));
  };
  std::thread first(setMany, "min_training");
  std::thread second(setMany, "home_country_list");
  initialiser.join();
  first.join();
  second.join();
  // Set only after the three bounded threads have ended, and before the two loops are joined,
  // which would otherwise never return.
  stop = true;
  reader.join();
  reloader.join();

  // With the other threads gone, this last pass makes the checks independent of who published
  // last.
  engine.options.reloadOptions();
  EXPECT_EQ(engine.settings()->learning.min_training, 300);
  EXPECT_EQ(engine.settings()->analysis.home_country_list, "300");
  EXPECT_EQ(engine.settings()->analysis.max_phish_count, 4);
}

}  // namespace
}  // namespace Quellex
