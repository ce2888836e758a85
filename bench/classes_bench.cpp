// What the classes cost beside the plain functions: one call, and scoring on eight threads.
#include <benchmark/benchmark.h>

#include <string>

#include "engine/api/tolvane.h"
#include "engine/base/test_folder.h"

namespace {

// Two engines with the same options.
struct Engines {
  Engines() {
    for (const char* option : {"extended_rules", "extended_rules2", "enable_fingerprint_cache",
                               "enable_domain_cache", "enable_spamcompiler", "enable_legitrepute_cache"}) {
      classes.setOption(option, "no");
    }
    classes.initialize();
    QX_initialize(flat);
    for (int line = 0; mail.size() < 4000; ++line)
      mail += "This is line " + std::to_string(line) + " of a letter.\r\n";
  }
  ~Engines() { QX_destructor(flat); }

  // Members are built in the order of their declaration, and both engines take the path of this
  // folder, so it has to come first. They go in the reverse order, after the destructor's body, so
  // the folder also outlives both engines.
  Quellex::TestFolder folder;
  void* const flat = QX_constructor("", folder.path().c_str());
  Tolvane classes{folder.path().c_str()};
  std::string mail = "From: a@b.example\r\nTo: c@d.example\r\nSubject: a letter\r\n\r\n";
};

void run(benchmark::State& state, int (*call)(Engines&)) {
  // Built by the first thread that gets here while the others wait, then shared by the four
  // benchmarks and their threads. It stands before the loop, so the setting up is not timed.
  static Engines engines;
  for (auto _ : state) {
    if (call(engines) != QX_OK) state.SkipWithError("the call failed");
  }
}

int flatCall(Engines& engines) {
  char version[20];
  unsigned length = sizeof version;
  return QX_getEngineVersion(engines.flat, version, &length);
}

int classCall(Engines& engines) {
  char version[20];
  unsigned length = sizeof version;
  return engines.classes.getVersion(version, &length);
}

int flatScoring(Engines& engines) {
  unsigned score = 0;
  // Getting and deleting the message are part of the timed call, just as classScoring pays for
  // building and destroying its temporary.
  void* const message = QX_getMessage(engines.flat, 0, engines.mail.c_str(), 0);
  const int result = QX_score3(message, 0, &score);
  QX_delMessage(message);
  return result;
}

int classScoring(Engines& engines) {
  unsigned score = 0;
  return TolvaneMsg(&engines.classes).computeScore(engines.mail.data(), engines.mail.size(), &score);
}

BENCHMARK_CAPTURE(run, flat_call, flatCall);
BENCHMARK_CAPTURE(run, class_call, classCall);
// Eight threads score with the same engine. UseRealTime reckons by the wall clock, so waiting for
// one another shows in the result.
BENCHMARK_CAPTURE(run, flat_scoring, flatScoring)->Threads(8)->UseRealTime();
BENCHMARK_CAPTURE(run, class_scoring, classScoring)->Threads(8)->UseRealTime();

}  // namespace
