#pragma once

#include <cstdint>

// The arithmetic of statistical learning: Robinson's estimate for one item, Fisher's chi-square method to
// combine many. It gives the probability that the rule server is told of a message. The elementary functions
// are short series with their own stopping rules; the server's thresholds were tuned with them, so they don't
// give way to the more exact ones of the C library.
//
// Pure functions, without allocation, for use per token while a message is scored.
namespace Quellex {

// Probability that an item seen in so many legitimate (ham) and spam messages
// indicates spam: 0.5 when never seen, always within 0.001 to 0.999. Counts above
// their total count as the total.
double robinsonProbability(int32_t hamCount, int32_t spamCount, int32_t hamTotal, int32_t spamTotal);

// The running products of a combination, each a value times 2 to its exponent.
struct ProbabilityProducts {
  int32_t count = 0;
  double hamProduct = 1.0;  // of (1 - p)
  int32_t hamExponent = 0;
  double spamProduct = 1.0;  // of p
  int32_t spamExponent = 0;
};

// Adds one item. One with p within 0.1 of 0.5 says too little: it changes nothing
// and is not counted. 0.4 and 0.6 count.
void accumulateProbability(ProbabilityProducts& products, double p);

// Spam probability of all accumulated items together, 0 to 1; 0.5 without any.
double chiSquareCombine(const ProbabilityProducts& products);

// Upper tail of the chi-square distribution for an even number of degrees of freedom.
double chiSquareQ(double x, int32_t dof);

double naturalLog(double x);  // -500 for x <= 0
double expSeries(double x);
double powInt(double x, int32_t n);
double factorial(int32_t n);
double squareRoot(double x);  // 0 for x <= 0

// The integer part, plus 1 when the fraction is 0.5 or more; negative values are
// cut toward zero.
int32_t roundHalfUp(double x);

}  // namespace Quellex
