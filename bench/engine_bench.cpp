// How soon an engine is ready, and what a reload of the rules costs the scorings.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <random>
#include <string>
#include <thread>

#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

constexpr int kRules = 20'000;

std::string randomWord(std::mt19937& random) {
  std::string word;
  for (size_t length = 4 + random() % 8; word.size() < length;)
    word += static_cast<char>('a' + random() % 26);
  return word;
}

// As many rules as a large rule file holds, each for a phrase of its own.
void publishRules(const TestFolder& folder, int version) {
  std::mt19937 random(1);
  std::string lines;
  for (int id = 1; id <= kRules; ++id) {
    const std::string first = randomWord(random), second = randomWord(random);
    lines += std::to_string(id) + "\tbody\t\\b" + first + "\\W+(" + second + "|" + randomWord(random) +
             ")s?\\b\t0.5\ti\t" + first + "\n";
  }
  writeRuleText(folder / ("qx1.bin.full." + ruleVersion(version)), lines);
}

std::string makeMessage() {
  std::mt19937 random(2);
  std::string text = "From: a@b.example\r\nTo: c@d.example\r\nSubject: a letter\r\n\r\n";
  while (text.size() < 10'000) text += randomWord(random) + (random() % 12 ? " " : "\r\n");
  return text;
}

void ready(benchmark::State& state) {
  const TestFolder folder;
  publishRules(folder, 1);
  for (auto _ : state) {
    QXEngine engine(folder.path());
    engine.initialize();
  }
}
BENCHMARK(ready)->Unit(benchmark::kMillisecond);

// Seven threads score, as on a machine with eight cores; with the argument 1 the eighth
// loads the rules again and again.
struct Scorings {
  Scorings(bool reloading) : engine(folder.path()) {
    publishRules(folder, 1);
    engine.initialize();
    if (reloading) {
      reloads = std::thread([this] {
        while (!stop) engine.reloadRules(folder.path());
      });
    }
  }
  ~Scorings() {
    stop = true;
    if (reloads.joinable()) reloads.join();
  }

  const TestFolder folder;
  QXEngine engine;
  std::atomic<bool> stop = false;
  std::thread reloads;
};
std::unique_ptr<Scorings> scorings;

void score(benchmark::State& state) {
  static const std::string message = makeMessage();
  double slowest = 0;
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    unsigned score = 0;
    scorings->engine.computeScore(message.c_str(), static_cast<unsigned>(message.size()), &score);
    const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;
    slowest = std::max(slowest, took.count());
  }
  state.SetItemsProcessed(state.iterations());
  state.counters["slowest_ms"] = benchmark::Counter(slowest, benchmark::Counter::kAvgThreads);
}
BENCHMARK(score)
    ->ArgName("reloading")
    ->Arg(0)
    ->Arg(1)
    ->Threads(7)
    ->UseRealTime()
    ->MinTime(5)
    ->Setup([](const benchmark::State& state) { scorings = std::make_unique<Scorings>(state.range(0) != 0); })
    ->Teardown([](const benchmark::State&) { scorings.reset(); });

}  // namespace
}  // namespace Quellex
