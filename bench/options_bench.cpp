// Reading one option, and applying the whole table as initialisation and every new
// set of override lines do.
#include <benchmark/benchmark.h>

#include "engine/options/test_engine.h"

namespace Quellex {
namespace {

void readOption(benchmark::State& state) {
  TestEngine engine;
  engine.initialise();
  char buffer[64];
  for (auto _ : state) {
    uint32_t length = sizeof buffer;
    benchmark::DoNotOptimize(
        engine.options.getOption("greylisting_pass_lifetime_realvalue", buffer, &length));
  }
}
BENCHMARK(readOption);

void applyTable(benchmark::State& state) {
  TestEngine engine;
  engine.initialise();
  for (auto _ : state) engine.options.reload();
}
BENCHMARK(applyTable)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Quellex
