#include "engine/base/statistics.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace Quellex {
namespace {

TEST(Statistics, EstimatesOneItem) {
  struct Case {
    int32_t ham, spam, hamTotal, spamTotal;
    double p;
  };
  const Case cases[] = {
      {0, 0, 0, 0, 0.5},
      {0, 10, 100, 100, 10.225 / 10.45},
      {10, 0, 100, 100, 0.225 / 10.45},
      {1000, 0, 10, 10, 0.225 / 10.45},  // counts are capped at their totals
      {0, 5, 0, 0, 0.5},                 // so nothing was seen
      {0, 100000, 100000, 100000, 0.999},
      {100000, 0, 100000, 100000, 0.001},
      {10, 30, 100, 100, (0.225 + 40 * 0.75) / 40.45},
  };
  for (const Case& c : cases) {
    EXPECT_NEAR(robinsonProbability(c.ham, c.spam, c.hamTotal, c.spamTotal), c.p, 1e-12)
        << c.ham << ' ' << c.spam;
  }
}

TEST(Statistics, LeavesOutWhatSaysTooLittle) {
  ProbabilityProducts products;
  for (const double p : {0.55, 0.45, 0.5, 0.599, 0.401}) accumulateProbability(products, p);
  EXPECT_EQ(products.count, 0);
  EXPECT_EQ(products.hamProduct, 1);
  accumulateProbability(products, 0.6);
  accumulateProbability(products, 0.4);
  EXPECT_EQ(products.count, 2);
  EXPECT_NEAR(chiSquareCombine(products), 0.5, 1e-9);
}

double combined(double p, int count) {
  ProbabilityProducts products;
  for (int i = 0; i < count; ++i) accumulateProbability(products, p);
  return chiSquareCombine(products);
}

TEST(Statistics, CombinesAnyNumberOfItems) {
  EXPECT_EQ(chiSquareCombine({0, 0.1, 3, 0.9, 4}), 0.5);
  EXPECT_NEAR(combined(0.9, 1), 0.9, 0.001);
  EXPECT_NEAR(combined(0.9, 20), 1, 0.001);
  EXPECT_NEAR(combined(0.1, 20), 0, 0.001);
  // Products far below the smallest double.
  EXPECT_NEAR(combined(0.999, 5000), 1, 1e-6);
  EXPECT_NEAR(combined(0.001, 5000), 0, 1e-6);
}

TEST(Statistics, ChiSquareTailDoesNotUnderflow) {
  EXPECT_NEAR(chiSquareQ(2, 2), std::exp(-1), 1e-5);
  EXPECT_NEAR(chiSquareQ(10, 10), 0.440493285, 1e-4);
  EXPECT_EQ(chiSquareQ(0, 100), 1);
  // At the median the tail is near one half however many degrees there are; e^-x/2
  // alone is 0 for the greater ones.
  for (const int32_t dof : {1000, 1480, 3000, 20000, 200000})
    EXPECT_NEAR(chiSquareQ(dof, dof), 0.5, 0.02) << dof;
  EXPECT_EQ(chiSquareQ(1e6, 100), 0);
  EXPECT_EQ(chiSquareQ(1400, 100000), 1);
}

TEST(Statistics, ElementaryFunctionsStayNearTheTruth) {
  EXPECT_EQ(naturalLog(0), -500);
  EXPECT_EQ(naturalLog(-1), -500);
  EXPECT_EQ(naturalLog(1), 0);
  EXPECT_DOUBLE_EQ(naturalLog(2), 0.69314718056);
  EXPECT_DOUBLE_EQ(naturalLog(0.5), -0.69314718056);
  EXPECT_EQ(expSeries(0), 1);
  EXPECT_DOUBLE_EQ(expSeries(-1), 1 / expSeries(1));
  for (const double x : {1e-9, 0.001, 0.3, 0.75, 0.999, 1.7, 42.0, 1e9}) {
    EXPECT_NEAR(naturalLog(x), std::log(x), 2e-4) << x;
    EXPECT_NEAR(squareRoot(x) / std::sqrt(x), 1, 1e-9) << x;
    if (x < 100) {
      EXPECT_NEAR(expSeries(-x) / std::exp(-x), 1, 1e-4) << x;
    }
  }
  EXPECT_EQ(powInt(3, 5), 243);
  EXPECT_EQ(powInt(2, -3), 0.125);
  EXPECT_EQ(powInt(7, 0), 1);
  EXPECT_EQ(powInt(1, std::numeric_limits<int32_t>::min()), 1);
  EXPECT_EQ(factorial(0), 1);
  EXPECT_EQ(factorial(10), 3628800);
  EXPECT_EQ(factorial(12), 479001600);
  EXPECT_NEAR(squareRoot(16), 4, 1e-14);
  EXPECT_DOUBLE_EQ(squareRoot(100), 10);
  EXPECT_DOUBLE_EQ(squareRoot(0.25), 0.5);
  EXPECT_EQ(squareRoot(-4), 0);
}

TEST(Statistics, EndsForExtremeValues) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  constexpr double smallest = std::numeric_limits<double>::denorm_min();
  EXPECT_EQ(squareRoot(infinity), infinity);
  EXPECT_EQ(squareRoot(smallest), 0);
  EXPECT_EQ(expSeries(1e300), infinity);
  EXPECT_EQ(expSeries(-1e300), 0);
  EXPECT_EQ(factorial(std::numeric_limits<int32_t>::max()), infinity);
}

TEST(Statistics, RoundsHalvesUp) {
  const std::pair<double, int32_t> cases[] = {
      {2.5, 3},           {2.49, 2},          {-2.5, -2}, {-2.7, -2}, {0, 0}, {0.49999999999999994, 0},
      {1e300, INT32_MAX}, {-1e300, INT32_MIN}};
  for (const auto& [x, rounded] : cases) EXPECT_EQ(roundHalfUp(x), rounded) << x;
}

}  // namespace
}  // namespace Quellex
