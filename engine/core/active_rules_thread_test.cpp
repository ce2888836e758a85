/*
 * Checks both ways of changing the copy: publishing beside a reader, and vacating first.
 */
#include "engine/core/active_rules.h"

#include <gtest/gtest.h>

#include <future>

namespace Quellex {
namespace {

using namespace std::chrono_literals;

TEST(ActiveRules, TheNextCopyIsThereWhileTheOldOneIsStillRead) {
  ActiveRules rules;
  const RuleSnapshot old = rules.get();
  const RuleSnapshot next = std::make_shared<const RuleCopy>();
  // `old` still holds the first copy, so this returns by its time-out.
  rules.publish(next, 1ms);
  EXPECT_EQ(rules.get(), next);
  EXPECT_NE(old, next);
}

TEST(ActiveRules, TheOnlyCopyIsGivenUpWhenNobodyReadsIt) {
  ActiveRules rules;
  RuleSnapshot reader = rules.get();
  EXPECT_FALSE(rules.vacate(1ms));
  EXPECT_EQ(rules.get(), reader);

  reader.reset();
  EXPECT_TRUE(rules.vacate(1s));
  auto scoring = std::async(std::launch::async, [&] { return rules.get(); });
  // With the slot vacated, get() in the other thread stays blocked; publish() below lets it
  // return.
  EXPECT_EQ(scoring.wait_for(50ms), std::future_status::timeout);
  const RuleSnapshot next = std::make_shared<const RuleCopy>();
  rules.publish(next, 1ms);
  EXPECT_EQ(scoring.get(), next);
}

}  // namespace
}  // namespace Quellex
