/*
 * Checks connectDownstream with connect functions that only record or count, so no network is
 * needed. The random starting point is evened out before results are compared.
 */
#include "apps/qxrelay/downstream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

TEST(Downstream, TriesEachServerOnceFromAnywhere) {
  const TestFolder folder;
  Logger logger(folder / "");
  const struct {
    std::string servers;
    std::vector<std::string> tried;  // in the order of the list, which may begin anywhere
  } cases[] = {
      {"", {"localhost:25"}},
      {"a,b:2525,c", {"a:25", "b:2525", "c:25"}},
      {"a,,b", {"a:25", "b:25"}},
      {" a ,\tb :  2525\t, , c: 26", {"a:25", "b:2525", "c:26"}},
      {",", {}},
  };
  for (const auto& c : cases) {
    // Repeated, since a single round would see just one of the possible starting points.
    for (int round = 0; round < 10; ++round) {
      std::vector<std::string> tried;
      EXPECT_FALSE(connectDownstream({.outgoing_server = c.servers}, logger,
                                     [&](const std::string& host, int32_t port) {
                                       tried.push_back(host + ":" + std::to_string(port));
                                       return false;
                                     }));
      // Turns the list back to its expected start: b, c, a becomes a, b, c. If that server was
      // never tried, the list stays as it is and the comparison fails.
      const auto first = std::find(tried.begin(), tried.end(), c.tried.empty() ? "" : c.tried.front());
      std::rotate(tried.begin(), first, tried.end());
      EXPECT_EQ(tried, c.tried);
    }
  }
}

TEST(Downstream, StopsAtTheFirstThatAnswers) {
  const TestFolder folder;
  Logger logger(folder / "");
  int tried = 0;
  // Counts calls instead of names, because either server may come first.
  EXPECT_TRUE(connectDownstream({.outgoing_server = "a,b"}, logger,
                                [&](const std::string&, int32_t) { return ++tried == 2; }));
  // The function would accept, so the failure can only come from the port.
  EXPECT_FALSE(connectDownstream({.outgoing_server = "a:0"}, logger,
                                 [](const std::string&, int32_t) { return true; }));
}

}  // namespace
}  // namespace Quellex
