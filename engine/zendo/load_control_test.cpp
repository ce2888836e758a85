/*
 * Feeds the control made-up durations and counts what it leaves out of a thousand draws, so the
 * outcome does not hang on a clock.
 */
#include "engine/zendo/load_control.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

struct Shed {
  int parts = 0;
  int messages = 0;
};

// What is left out of a thousand.
Shed measure(LoadControl& control) {
  Shed shed;
  for (int i = 0; i < 1000; ++i) {
    shed.parts += control.skipPart();
    shed.messages += control.skipMessage();
  }
  return shed;
}

void work(LoadControl& control, unsigned targetRate, int messages, int64_t microseconds) {
  for (int i = 0; i < messages; ++i) control.messageDone(targetRate, microseconds);
}

TEST(LoadControl, ShedsPartsThenMessagesAndRecovers) {
  LoadControl control(1);
  work(control, 100, 7, 100'000);  // ten a second: far too slow, but no window is full yet
  EXPECT_EQ(measure(control).parts, 0);

  // With the seven before, these make two full windows. The first brings the part threshold to
  // about 55 %, the second to its top; messages would be touched from the third on.
  work(control, 100, 9, 100'000);
  EXPECT_GT(measure(control).parts, 300);
  EXPECT_EQ(measure(control).messages, 0);

  work(control, 100, 800, 100'000);
  EXPECT_EQ(measure(control).parts, 1000);
  EXPECT_NEAR(measure(control).messages, 990, 15);

  // That many are needed because the 816 slow messages weigh 81.6 seconds in the average, and each
  // of these only 100 microseconds.
  work(control, 100, 80'000, 100);
  EXPECT_EQ(measure(control).messages, 0);
  EXPECT_EQ(measure(control).parts, 0);
  EXPECT_EQ(control.lowestRate(), 10);
  EXPECT_EQ(control.highestRate(), 10'000);
}

TEST(LoadControl, DoesNothingWithoutATarget) {
  LoadControl control(1);
  work(control, 0, 800, 1'000'000);
  EXPECT_EQ(measure(control).parts, 0);
}

}  // namespace
}  // namespace Quellex
