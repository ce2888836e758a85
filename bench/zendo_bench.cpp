// How fast the zendo kit reads whole messages: those of the folder QUELLEX_MAIL, else
// a few made up here. With words on and off, counted in the statistics or not, and on
// several threads.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "engine/zendo/statistics.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

const std::string kMadeUp =
    "From: Joe <joe@example.com>\r\nTo: me@example.com\r\nSubject: =?utf-8?q?Caf=C3=A9?= at noon\r\n"
    "Content-Type: multipart/alternative; boundary=abc\r\n\r\n--abc\r\nContent-Type: text/plain; "
    "charset=utf-8\r\n\r\nSee you at noon, or call +1 212 555 0123. http://www.example.com/menu\r\n--abc\r\n"
    "Content-Type: text/html; charset=utf-8\r\n\r\n<html><body><p>See you at <b>noon</b>, or <a "
    "href=\"http://www.example.com/menu\">look</a>.</p></body></html>\r\n--abc--\r\n";

const std::vector<std::string>& messages() {
  static const std::vector<std::string> all = [] {
    std::vector<std::string> read;
    const char* folder = std::getenv("QUELLEX_MAIL");
    if (!folder) return std::vector<std::string>(1000, kMadeUp);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      if (!entry.is_regular_file()) continue;
      std::ifstream file(entry.path(), std::ios::binary);
      read.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
    return read;
  }();
  return all;
}

zendo_context* kit = nullptr;

int countToken(scanninfo*, void* user, const zendo_token&, zendo_action&) {
  ++*static_cast<int64_t*>(user);
  return 0;
}

// The arguments: whether words are wanted, and whether the features are counted.
void readMail(benchmark::State& state) {
  if (state.thread_index() == 0) {
    kit = zendo_init(8);
    zendo_set_default_no_words(kit, state.range(0) == 0);
    if (state.range(1) == 0) zendo_set_stat_table_size(kit, 0);
    zendo_set_token_callback_ext(kit, countToken);
    zendo_prepare(kit);
  }
  int64_t tokens = 0, bytes = 0;
  for (auto _ : state) {
    for (const std::string& message : messages()) {
      zendo_process_message(kit, &tokens, message, {});
      bytes += static_cast<int64_t>(message.size());
    }
  }
  state.SetBytesProcessed(bytes);
  state.counters["tokens"] = benchmark::Counter(static_cast<double>(tokens), benchmark::Counter::kIsRate);
  if (state.thread_index() == 0) zendo_free(kit);
}

BENCHMARK(readMail)->ArgNames({"words", "counted"})->Args({1, 0})->Args({0, 0})->Args({1, 1});
BENCHMARK(readMail)->ArgNames({"words", "counted"})->Args({1, 0})->Args({1, 1})->Threads(4)->UseRealTime();

}  // namespace
}  // namespace Quellex
