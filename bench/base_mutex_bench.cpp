/*
 * Times small operations of the base library: claiming a mutex, fetching a published value,
 * combining token probabilities and handling short texts. Input is prepared ahead of the timed
 * loop, and DoNotOptimize keeps the compiler from dropping unused results.
 */
#include <benchmark/benchmark.h>

#include "engine/base/mutex.h"
#include "engine/base/published.h"
#include "engine/base/statistics.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// To stay under 50 ns with one thread.
void sharedClaim(benchmark::State& state) {
  // Static, so that all threads claim the same mutex; a local one would be separate for each.
  // ThreadRange runs this with 1, 2 and 4 threads.
  static QXMutex mutex;
  for (auto _ : state) benchmark::DoNotOptimize(mutex.claim(QXMutex::Shared));
}
BENCHMARK(sharedClaim)->ThreadRange(1, 4);

void exclusiveClaim(benchmark::State& state) {
  // Local and used by one thread, so the claim never has to wait for another.
  QXMutex mutex;
  for (auto _ : state) benchmark::DoNotOptimize(mutex.claim(QXMutex::Exclusive));
}
BENCHMARK(exclusiveClaim);

void publishedGet(benchmark::State& state) {
  static const Published<int> published;
  for (auto _ : state) benchmark::DoNotOptimize(published.get());
}
BENCHMARK(publishedGet)->ThreadRange(1, 4);

// What one token costs on its way into a message's probability.
void tokenProbability(benchmark::State& state) {
  ProbabilityProducts products;
  int32_t spam = 0;
  for (auto _ : state) {
    // 7 and 1000 share no factor, so the count passes through all values from 0 to 999 and the
    // arguments keep changing.
    spam = (spam + 7) % 1000;
    accumulateProbability(products, robinsonProbability(100, spam, 1000, 1000));
  }
  benchmark::DoNotOptimize(products);
}
BENCHMARK(tokenProbability);

void combineTokens(benchmark::State& state) {
  ProbabilityProducts products;
  // Every third probability is 0.2 and the rest 0.9: of 20 tokens, 7 and 13. Filling the products
  // is not timed, only combining them.
  for (int64_t i = 0; i < state.range(0); ++i) accumulateProbability(products, i % 3 == 0 ? 0.2 : 0.9);
  for (auto _ : state) benchmark::DoNotOptimize(chiSquareCombine(products));
}
BENCHMARK(combineTokens)->Arg(20)->Arg(500)->Arg(5000);

void lowerWord(benchmark::State& state) {
  std::string word = "Unsubscribe";
  for (auto _ : state) {
    // The word stays in lower case after the first pass, so nearly all passes measure a word with
    // nothing left to change.
    toLower(word);
    benchmark::DoNotOptimize(word.data());
  }
}
BENCHMARK(lowerWord);

void findInMessage(benchmark::State& state) {
  std::string text;
  while (text.size() < 100'000)
    text += "The quick brown fox jumps over the lazy dog. Some more words stand here.\r\n";
  // The phrase does not occur in the text, so each search has to go through all of it, which makes
  // the bytes per second meaningful.
  for (auto _ : state) benchmark::DoNotOptimize(findNoCase(text, "Status: 5.7.1"));
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text.size()));
}
BENCHMARK(findInMessage);

void splitRuleLine(benchmark::State& state) {
  std::vector<std::string> fields;
  // Seven fields, of which the fifth is a pattern with two escaped commas that must not split it.
  const std::string line = R"(12345,6.5.2,100,subject,^(cheap|free)\, .{1\,20}pills?$,i,25)";
  for (auto _ : state) benchmark::DoNotOptimize(splitEscaped(fields, line, "\\,\n", '\\'));
}
BENCHMARK(splitRuleLine);

void findRegisteredDomain(benchmark::State& state) {
  const TextSet countries = {"de", "fr", "uk"};
  for (auto _ : state) benchmark::DoNotOptimize(registeredDomain("www.mail.example.de", {}, countries));
}
BENCHMARK(findRegisteredDomain);

}  // namespace
}  // namespace Quellex
