// The start with large lists of senders, and the worst that an SPF record or a signature can do.
// sender_bench.py measures what the checks cost a message.
#include <benchmark/benchmark.h>

#include <fstream>

#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/sender/dkim/test_key.h"
#include "engine/update/test_rule_files.h"
#include "platform/process.h"

namespace Quellex {
namespace {

double residentMegabytes() {
  size_t size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  return static_cast<double>(resident) * 4096 / 1e6;
}

// The rule files of the folder are there, and their caches after the first engine.
void start(benchmark::State& state, const TestFolder& folder) {
  writeStringToFile("enable_domain_cache=yes\nruleupdate=0\n", folder / "quellex.conf");
  QXEngine(folder.path()).initialize();
  for (auto _ : state) {
    QXEngine engine(folder.path());
    platform::releaseFreeMemory();
    const double before = residentMegabytes();
    engine.initialize();
    state.counters["MB"] = residentMegabytes() - before;
  }
}

void startEmpty(benchmark::State& state) { start(state, TestFolder()); }
BENCHMARK(startEmpty)->Unit(benchmark::kMillisecond)->Iterations(5);

void startWithMillionDomains(benchmark::State& state) {
  const TestFolder folder;
  std::string lines;
  for (int i = 0; i < 1'000'000; ++i) lines += formatString("+,dom,5,domain-%07d.example,0\n", i);
  writeRuleData(folder / ("qx12.bin.full." + ruleVersion(1)), std::exchange(lines, {}));
  start(state, folder);
}
BENCHMARK(startWithMillionDomains)->Unit(benchmark::kMillisecond)->Iterations(5);

// QUELLEX_QX5 names a table of countries.
void startWithCountries(benchmark::State& state) {
  const TestFolder folder;
  if (const char* table = std::getenv("QUELLEX_QX5")) std::filesystem::copy(table, folder / "qx5.bin");
  start(state, folder);
}
BENCHMARK(startWithCountries)->Unit(benchmark::kMillisecond)->Iterations(5);

// Every record is as long as a datagram, made of one term, and leads to the next.
void hostileSpf(benchmark::State& state, std::string term) {
  for (auto _ : state) {
    QXSpfCheck check(0xc0000207, "", std::string(250, 'x') + "@example.org", INT32_MAX);
    for (int n = 0; !check.spf_check_domain();) {
      for (const SpfQuestion& question : check.takeQuestions()) {
        std::vector<std::string> records(250, question.type == SpfQuestion::a ? "198.51.100.1" : "host.test");
        if (question.type == SpfQuestion::txt) {
          for (records = {"v=spf1"}; records[0].size() < 4000;) records[0] += term;
          records[0] += formatString(" include:n%d.test include:n%d.test", n, n);
          ++n;
        }
        check.answer(question, &records);
      }
    }
  }
}
BENCHMARK_CAPTURE(hostileSpf, blanks, " ")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(hostileSpf, mx, " mx:host.test")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(hostileSpf, macros, " a:%{sr-}%{p}%{l}")->Unit(benchmark::kMillisecond);

// Four signatures that list thousands of fields, or thousands of signatures.
void hostileDkim(benchmark::State& state, std::string field) {
  static const TestKey key(4096);
  std::string text = "From: a@example.org\r\n";
  for (int i = 0; i < 4; ++i) {
    text += formatString(
        "DKIM-Signature: v=1;a=rsa-sha256;c=relaxed/relaxed;d=example.org;s=s;l=%d;bh=x;b=AAAA;h=from",
        9000 + i);
    for (int n = 0; n < 2000; ++n) text += ":a";
    text += "\r\n";
  }
  while (text.size() < 100'000) text += field;
  const QXDkimGlue glue;
  for (auto _ : state) {
    glue.begin(text + "\r\nbody").verify([&](const dkim_sig&, std::string& record) {
      return record = key.record, DKIM_OK;
    });
  }
}
BENCHMARK_CAPTURE(hostileDkim, fields, "a:\r\n")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(hostileDkim, signatures, "DKIM-Signature:v=;a=;d=;s=;b=;h=\r\n")
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Quellex
