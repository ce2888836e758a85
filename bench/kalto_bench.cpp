// Lexeme databases beside plain tinycdb, and the kalto scanner. What phrases and classes cost a message is in
// reading_bench.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <fstream>
#include <random>

#include "engine/base/base_encoding.h"
#include "engine/base/test_folder.h"
#include "engine/kalto/database/lexemes.h"
#include "engine/kalto/scanner/kalto.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

// Numbers below this are the single words. The phrases take their middle words from the numbers
// above it.
constexpr uint32_t kLexemes = 1'000'000;
constexpr uint32_t kPhrases = 100'000;

// Another word for each number, in no order.
std::string word(uint32_t number) {
  // The factor is odd, so modulo 2^32 different numbers keep different products. The digits to
  // base 26 follow, lowest first: 1 gives "ddeskpi", 0 gives "a", and no word is longer than seven
  // letters.
  std::string text;
  for (uint32_t rest = number * 2'654'435'761u; rest != 0 || text.empty(); rest /= 26)
    text += static_cast<char>('a' + rest % 26);
  return text;
}

const TestFolder& source() {
  static const TestFolder folder;
  // The text is written once in a process; later calls find it and return at once.
  if (platform::fileStatus(folder / "lines")) return folder;
  std::ofstream lines(folder / "lines");
  std::mt19937 random(1);
  for (uint32_t i = 0; i < kLexemes; ++i) lines << word(i) << ",SPAM,01,02,85\n";
  for (uint32_t i = 0; i < kPhrases; ++i) {
    // The middle word is in no other line, which makes each phrase unique. The first comes from
    // only 20,000 words, so about five phrases begin with the same one.
    lines << word(random() % 20'000) << ' ' << word(kLexemes + i) << ' ' << word(random() % kLexemes)
          << ",HAM,0,0,5\n";
  }
  return folder;
}

void create() {
  const TestFolder& folder = source();
  if (lexemes_create_database(folder / "lines", folder.path(), {.temporary = folder.path()}) != 0)
    std::abort();
}

std::unique_ptr<lex_storage> database() {
  // Benchmarks can be run singly, so this does not count on `build` having made the database.
  if (!platform::fileStatus(source() / "cdb")) create();
  return lexemes_storage_open(source().path());
}

void build(benchmark::State& state) {
  // Writes the text before the loop, to keep that out of the time.
  source();
  for (auto _ : state) create();
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // Linux gives the peak in KiB, and it is that of the process since its start, not of the build
  // alone.
  state.counters["peak_MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}
BENCHMARK(build)->Iterations(1)->Unit(benchmark::kMillisecond);

void open(benchmark::State& state) {
  // Only sees to it that the database exists; the storage is closed again at once.
  database();
  for (auto _ : state) benchmark::DoNotOptimize(lexemes_storage_open(source().path()));
}
BENCHMARK(open)->Unit(benchmark::kMicrosecond);

template <class Find>
void findWords(benchmark::State& state, Find find) {
  // Drawn beforehand, so that the loop times the search and not the making of words. All numbers
  // are below kLexemes, so each word must be found, and a miss aborts.
  std::vector<std::string> words;
  std::mt19937 random(2);
  for (uint32_t i = 0; i < kLexemes; ++i) words.push_back(word(random() % kLexemes));
  size_t next = 0;
  for (auto _ : state) {
    if (find(words[next++ % kLexemes]) != 1) std::abort();
  }
  state.SetItemsProcessed(state.iterations());
}

void plain_cdb_find(benchmark::State& state) {
  const auto storage = database();
  // cdb_find notes the place of the value in the struct it is given, hence a copy. The copy refers
  // to the data of `storage`, which must live as long.
  cdb reader = storage->lexemes->table;
  findWords(state, [&](const std::string& key) {
    return cdb_find(&reader, key.data(), static_cast<unsigned>(key.size()));
  });
}
BENCHMARK(plain_cdb_find);

void look_up(benchmark::State& state) {
  const auto storage = database();
  lex_search search(*storage);
  lexemes_match match;
  findWords(state, [&](const std::string& key) { return lexemes_lookup(search, ZENDO_WORD, key, match); });
}
BENCHMARK(look_up);

void scan(benchmark::State& state, bool encoded) {
  std::mt19937 random(3);
  std::string text;
  while (text.size() < 70'000)
    text +=
        (random() % 100 ? word(random()).substr(random() % 5) : "stock") + (random() % 12 ? " " : ".\r\n");
  const std::string message =
      std::string("Subject: a letter\r\nX-Mailer: KMail\r\n") +
      (encoded ? "Content-Transfer-Encoding: base64\r\n\r\n" + base64Encode(text) : "\r\n" + text);
  const auto context = kalto_init(1);
  for (auto _ : state) {
    kalto_scanner& scanner = *kalto_start_process_message(*context, message);
    kalto_scan_message(scanner);
    kalto_end_process_message(scanner);
  }
  // Counts the message as it is sent. Base64 makes the text a third longer, so the two rates are
  // not for the same number of decoded bytes.
  state.SetBytesProcessed(state.iterations() * std::ssize(message));
}
BENCHMARK_CAPTURE(scan, plain, false);
BENCHMARK_CAPTURE(scan, base64, true);

}  // namespace
}  // namespace Quellex
