// What digests, phrases, disguises and the language verdict cost: the median over the messages of the folder
// QUELLEX_MAIL, else over the example mail. Each message counts with the fastest of its runs.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <random>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

namespace fs = std::filesystem;
const fs::path kExamples = EXAMPLES_FOLDER;

std::vector<std::string> readMail() {
  // When the variable is not set this is null, and the example mail is taken. The folder must hold
  // at least one message, for the median reads an element of the list.
  const char* folder = std::getenv("QUELLEX_MAIL");
  std::vector<std::string> messages;
  for (const auto& entry : fs::recursive_directory_iterator(folder ? folder : kExamples / "mail")) {
    if (entry.is_regular_file()) messages.push_back(readFile(entry.path()).value().substr(0, 20'000));
  }
  return messages;
}

// Of words from the mail itself, which are the ones that cost most.
std::string disguiseRules(const std::vector<std::string>& messages, size_t count) {
  // A set, so a word that is frequent in the mail has no better chance of being drawn.
  TextSet found;
  for (const std::string& message : messages) {
    for (const std::string_view word : splitViews(message, " \n")) {
      // Five to fourteen small letters. The split is at blanks and newlines only, so words with a
      // comma or a carriage return attached drop out here.
      if (word.size() >= 5 && word.size() < 15 &&
          std::ranges::all_of(word, [](char c) { return c >= 'a' && c <= 'z'; }))
        found.emplace(word);
    }
  }
  std::vector<std::string> words;
  // The fixed seed draws the same words from the same mail each time. If there are fewer than
  // `count`, all are taken.
  std::sample(found.begin(), found.end(), std::back_inserter(words), count, std::mt19937(1));
  std::string lines;
  // The kinds alternate: 900000 is a fuzzyalt rule, 900001 an editdistance rule.
  for (size_t i = 0; i < words.size(); ++i)
    lines += std::to_string(900'000 + i) + (i % 2 ? "\teditdistance\t" : "\tfuzzyalt\t") + words[i] + "\t1\n";
  return lines;
}

void score(benchmark::State& state, const char* settings, size_t rules) {
  static const std::vector<std::string> messages = readMail();
  const TestFolder folder;
  // Comes before the two files are written: by default this copy fails if a target exists, whereas
  // writing afterwards replaces what was copied.
  fs::copy(SHARE_FOLDER, folder.path());
  writeStringToFile(std::string("netcheck=no\nruleupdate=0\nlivefeed=no\n") + settings,
                    folder / "quellex.conf");
  writeRuleText(folder / "qx1.bin", *readFile(kExamples / "rules.txt") + disguiseRules(messages, rules));
  QXEngine engine(folder.path());
  engine.initialize();

  // Larger than any real time in microseconds, so the first run always replaces it. Other work on
  // the machine can only add time, so the minimum is the steadiest figure.
  std::vector<double> fastest(messages.size(), 1e9);
  for (auto _ : state) {
    for (size_t i = 0; i < messages.size(); ++i) {
      unsigned score;
      const auto start = std::chrono::steady_clock::now();
      engine.computeScore(messages[i].data(), static_cast<unsigned>(messages[i].size()), &score);
      const std::chrono::duration<double, std::micro> spent = std::chrono::steady_clock::now() - start;
      fastest[i] = std::min(fastest[i], spent.count());
    }
  }
  std::ranges::sort(fastest);
  state.counters["median_us"] = fastest[fastest.size() / 2];
  state.counters["slowest_us"] = fastest.back();
}

// The count is fixed at seven, so every message has the same number of runs to be fastest in.
#define CASE(name, settings, rules) \
  BENCHMARK_CAPTURE(score, name, settings, rules)->Iterations(7)->Unit(benchmark::kMillisecond)
CASE(without_digests, "msgbl_digest_mask=0\n", 0);
CASE(without_phrases_and_hosters, "enable_phrase_engine=no\nenable_pseudodomain=no\n", 0);
CASE(with_kalto, "enable_kalto=yes\n", 0);
// The case to compare the others with: its median less that of without_digests is what digests
// cost.
CASE(as_installed, "", 0);
CASE(with_language, "home_language_list=en\n", 0);
CASE(with_1000_disguised_words, "", 1000);

}  // namespace
}  // namespace Quellex
