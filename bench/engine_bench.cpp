// How soon an engine is ready, and what a reload of the rules costs the scorings.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <random>
#include <string>
#include <thread>
#include <vector>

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

// Seven threads score, as on a machine with eight cores. The eighth loads the rules again
// and again in every other half second, and in between is busy with nothing: so the loss is
// what the reloads do to the scorings, not what one more busy thread does on this machine.
void reload(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  using Seconds = std::chrono::duration<double>;
  const TestFolder folder;
  publishRules(folder, 1);
  QXEngine engine(folder.path());
  engine.initialize();

  const std::string message = makeMessage();
  std::atomic<bool> stop = false, reloading = false;
  std::atomic<int> scored[2] = {};  // without and with reloads
  std::vector<Seconds> slowest(7, Seconds(0));
  std::vector<std::thread> threads;
  for (Seconds& longest : slowest) {
    threads.emplace_back([&] {
      while (!stop) {
        const auto start = Clock::now();
        unsigned score = 0;
        engine.computeScore(message.c_str(), static_cast<unsigned>(message.size()), &score);
        longest = std::max<Seconds>(longest, Clock::now() - start);
        ++scored[reloading];
      }
    });
  }
  Seconds spent[2] = {};
  for (auto _ : state) {
    for (const bool with : {false, true}) {
      reloading = with;
      const auto start = Clock::now();
      const auto end = start + std::chrono::milliseconds(500);
      while (Clock::now() < end) {
        if (with) engine.reloadRules(folder.path());
      }
      spent[with] += Clock::now() - start;
    }
  }
  stop = true;
  for (std::thread& thread : threads) thread.join();
  const double without = scored[0] / spent[0].count(), with = scored[1] / spent[1].count();
  state.counters["messages_per_s"] = without;
  state.counters["lost_percent"] = 100 - 100 * with / without;
  state.counters["slowest_ms"] = std::ranges::max(slowest).count() * 1000;
}
BENCHMARK(reload)->Iterations(20)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Quellex
