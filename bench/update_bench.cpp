// What a large rule file costs on its way from the rule server to the disk.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <fstream>
#include <random>

#include "engine/base/test_folder.h"
#include "engine/update/test_rule_files.h"
#include "engine/update/test_rule_server.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {
namespace {

// A line of /proc/self/status, in bytes.
double memory(std::string_view name) {
  const std::string status = readFile("/proc/self/status").value();
  // The kernel gives these lines in kB, hence the factor.
  return 1024.0 * leadingInt(std::string_view(status).substr(findNoCase(status, name)));
}

// 30 MB of lines, which pack to 10.
std::string makeRuleFile(const std::string& path) {
  // A fixed seed makes the same file in every run, so that results can be compared.
  std::mt19937 random(1);
  std::string lines;
  // Each line has 40 bytes, 18 of them random letters that pack badly. That makes 750,000 lines.
  while (lines.size() < 30'000'000) {
    lines += "+,dom,www.shop-";
    for (int i = 0; i < 18; ++i) lines += static_cast<char>('a' + random() % 26);
    lines += ".com," + std::to_string(random() % 10) + '\n';
  }
  writeRuleData(path, lines);
  return readFile(path).value();
}

void inlineRuleFile(benchmark::State& state) {
  const TestFolder folder;
  const std::string name = "qx12.bin.full." + ruleVersion(1);
  const std::string file = makeRuleFile(folder / "made");
  const std::string reply =
      TestRuleServer::replyWith(TestRuleServer::files({TestRuleServer::inlineFile(name, file)}));
  const platform::TestHttpServer server(
      [&](const auto& request) { return request.connection->send(reply), ""; });

  EngineSettings options;
  options.server.hostInUse = server.host();
  const Published<EngineSettings> settings(std::make_shared<const EngineSettings>(options));
  const SiteSettings site;
  QXLog log;
  const QXXmlRpc client(settings, site, log);

  // Making the file left freed memory behind. Unless it goes back to the system first, it would
  // count in the starting value and hide what the client takes.
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << "5";  // forgets the peak so far
  const double before = memory("VmRSS:");
  for (auto _ : state) {
    client.getCacheFile({folder.path(), 12});
    // Removing the file proves that it was stored, and leaves the folder without it for the next
    // round.
    if (!platform::removeFile(folder / name)) state.SkipWithError("not stored");
  }
  state.counters["file_MB"] = file.size() / 1e6;
  // The peak above the start, in sizes of the packed file: 25 MB more for a file of 10 MB gives
  // 2.5.
  state.counters["memory_in_files"] = (memory("VmHWM:") - before) / file.size();
}
// The number of rounds is fixed, as each one moves the whole file.
BENCHMARK(inlineRuleFile)->Unit(benchmark::kMillisecond)->Iterations(5);

}  // namespace
}  // namespace Quellex
