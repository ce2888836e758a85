#include "engine/base/statistics.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

namespace Quellex {
namespace {

constexpr double kLn2 = 0.69314718056;
constexpr double kE = 2.718281828459;
constexpr double kInfinity = std::numeric_limits<double>::infinity();

// A series stops behind its first term below this.
constexpr double kSmallTerm = 0.0001;

constexpr double kFactorials[] = {1, 1, 2, 6, 24, 120, 720, 5040, 40320, 362880, 3628800};

// Moves the size of a product that would soon underflow into its exponent.
void keepInRange(double& product, int32_t& exponent) {
  if (product >= 1e-200) return;
  int shift = 0;
  product = std::frexp(product, &shift);
  exponent += shift;
}

}  // namespace

double robinsonProbability(int32_t hamCount, int32_t spamCount, int32_t hamTotal, int32_t spamTotal) {
  // Robinson's f(w) with strength 0.45 and an assumed probability of 0.5.
  constexpr double kStrength = 0.45;
  constexpr double kAssumed = 0.5;

  const double ham = std::min(hamCount, hamTotal);
  const double spam = std::min(spamCount, spamTotal);
  const double seen = ham + spam;
  double p = 0;
  if (seen >= 1) {
    const double hamShare = ham / std::max(hamTotal, 1);
    const double spamShare = spam / std::max(spamTotal, 1);
    p = spamShare / (hamShare + spamShare);
  }
  return std::clamp((kStrength * kAssumed + seen * p) / (kStrength + seen), 0.001, 0.999);
}

void accumulateProbability(ProbabilityProducts& products, double p) {
  // A hair less than 0.1, so that rounding doesn't leave out 0.4.
  if (std::fabs(0.5 - p) < 0.1 - 1e-12) return;
  products.hamProduct *= 1 - p;
  products.spamProduct *= p;
  keepInRange(products.hamProduct, products.hamExponent);
  keepInRange(products.spamProduct, products.spamExponent);
  ++products.count;
}

double chiSquareCombine(const ProbabilityProducts& products) {
  if (products.count == 0) return 0.5;
  const auto evidence = [&](double product, int32_t exponent) {
    return 1 - chiSquareQ(-2 * (naturalLog(product) + exponent * kLn2), 2 * products.count);
  };
  const double spam = evidence(products.hamProduct, products.hamExponent);
  const double ham = evidence(products.spamProduct, products.spamExponent);
  return std::clamp((spam - ham + 1) / 2, 0.0, 1.0);
}

double chiSquareQ(double x, int32_t dof) {
  const double m = x / 2;
  // e^-m underflows for m above 745 while the sum need not be small. So a whole
  // number of the exponent is held back and paid as the terms grow.
  constexpr double kSafeExponent = 700;
  constexpr double kPayment = 500;
  double heldBack = m > kSafeExponent ? std::ceil(m - kSafeExponent) : 0;

  double term = expSeries(heldBack - m);
  double sum = term;
  for (int32_t i = 1; i < dof / 2; ++i) {
    term *= m / i;
    sum += term;
    if (sum < 1) continue;
    if (heldBack == 0) return 1;
    const double payment = std::min(heldBack, kPayment);
    const double factor = expSeries(-payment);
    term *= factor;
    sum *= factor;
    heldBack -= payment;
  }
  return std::min(sum * expSeries(-heldBack), 1.0);
}

double naturalLog(double x) {
  if (x <= 0) return -500;
  int exponent = 0;
  const double mantissa = std::frexp(x, &exponent);
  if (mantissa == 0.5) return (exponent - 1) * kLn2;

  const double y = mantissa - 1;
  double sum = exponent * kLn2;
  double power = y;
  for (int i = 1; i <= 10; ++i) {
    const double term = power / i;
    sum += i % 2 == 1 ? term : -term;
    if (std::fabs(term) < kSmallTerm) break;
    power *= y;
  }
  return sum;
}

double expSeries(double x) {
  if (x < 0) return 1 / expSeries(-x);
  if (!(x < 1000)) return kInfinity;  // far beyond the largest double
  const int32_t whole = static_cast<int32_t>(x);
  const double fraction = x - whole;
  double sum = 0;
  double power = 1;
  for (const double divisor : kFactorials) {
    const double term = power / divisor;
    sum += term;
    if (term < kSmallTerm) break;
    power *= fraction;
  }
  return powInt(kE, whole) * sum;
}

double powInt(double x, int32_t n) {
  double result = 1;
  for (uint32_t left = n < 0 ? 0U - static_cast<uint32_t>(n) : static_cast<uint32_t>(n); left != 0;
       left >>= 1) {
    if (left & 1) result *= x;
    x *= x;
  }
  return n < 0 ? 1 / result : result;
}

double factorial(int32_t n) {
  constexpr int32_t kLast = static_cast<int32_t>(std::size(kFactorials)) - 1;
  if (n <= kLast) return kFactorials[std::max(n, 0)];
  double result = kFactorials[kLast];
  for (int32_t i = kLast + 1; i <= n && result < kInfinity; ++i) result *= i;
  return result;
}

double squareRoot(double x) {
  if (!(x > 0)) return 0;
  double c = x < 1 ? 1 / x : x;
  if (c == kInfinity) return x < 1 ? 0 : x;  // it would never shrink
  double scale = 1;
  while (c > 16) {
    c /= 16;
    scale *= 4;
  }
  double root = (c / 2 + 2) / 2;
  for (int step = 0; step < 4; ++step) root = (root + c / root) / 2;
  root *= scale;
  return x < 1 ? 1 / root : root;
}

int32_t roundHalfUp(double x) {
  constexpr double kLowest = std::numeric_limits<int32_t>::min();
  constexpr double kHighest = std::numeric_limits<int32_t>::max();
  if (std::isnan(x)) return 0;
  const double whole = std::trunc(x);
  return static_cast<int32_t>(std::clamp(whole + (x - whole >= 0.5 ? 1 : 0), kLowest, kHighest));
}

}  // namespace Quellex
