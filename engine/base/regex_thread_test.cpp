#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "engine/base/regex.h"

namespace Quellex {
namespace {

// All threads meet the expressions unused, so that they race for the first match, which
// compiles to machine code.
TEST(RegexThreads, ShareOneExpression) {
  for (int round = 0; round < 50; round++) {
    const QXRegex regex("([a-z]+)@([a-z]+)");
    std::atomic<int> found = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
      threads.emplace_back([&regex, &found, i] {
        const QXRegex copy = regex;
        const std::string text = std::string(i, ' ') + "write to someone@example today";
        for (int n = 0; n < 20; n++) {
          const auto match = (n % 2 ? regex : copy).find(text);
          if (match && match->start == 9u + i && match->end == 24u + i) found++;
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
    ASSERT_EQ(found, 80);
  }
}

}  // namespace
}  // namespace Quellex
