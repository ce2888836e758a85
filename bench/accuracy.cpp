// How well, how fast and in how much memory the engine tells spam from wanted mail:
//
//   accuracy HAM SPAM [CONF [PARTS]]     folders of raw messages; the configuration to measure
//
// It learns one half of the messages and scores the other, then the other way round, and
// pools the results. With more parts it learns all but one and scores that one. No message is
// scored by an engine that has learned it.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iostream>
#include <random>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/word_history.h"

namespace {

using namespace Quellex;
using Clock = std::chrono::steady_clock;

constexpr unsigned kThreshold = 90;
constexpr int kTeachSpam = 200;
constexpr int kTeachHam = -200;
constexpr int kCrowd = 8;  // threads, or processes
constexpr int kRounds = 4;
constexpr std::chrono::milliseconds kRoundTime(1000);

struct Message {
  std::string path;
  bool spam;
};
using Messages = std::vector<Message>;

std::string textOf(const Message& message) { return readFile(message.path).value_or(""); }

// The messages of both folders in random but always the same order.
Messages listMessages(const char* ham, const char* spam) {
  Messages messages;
  for (const bool isSpam : {false, true}) {
    for (const auto& file : std::filesystem::directory_iterator(isSpam ? spam : ham)) {
      messages.push_back({file.path(), isSpam});
    }
  }
  std::ranges::sort(messages, {}, &Message::path);
  std::ranges::shuffle(messages, std::mt19937(1));
  return messages;
}

unsigned scoreOf(QXEngine& engine, const std::string& text) {
  unsigned score = 0;
  engine.computeScore(text.data(), static_cast<unsigned>(text.size()), &score);
  return score;
}

// An engine in a folder of its own that teaches itself nothing.
class TestEngine {
 public:
  explicit TestEngine(const std::string& configuration) {
    std::filesystem::copy(configuration, folder_.path(), std::filesystem::copy_options::recursive);
    std::ofstream(folder_ / "quellex.conf", std::ios::app) << "\nauto_training_threshold = 0:100\n";
    engine_ = std::make_unique<QXEngine>(folder_.path());
    engine_->initialize();
  }

  void learn(const Message& message) {
    const std::string text = textOf(message);
    engine_->addMessage(message.spam ? kTeachSpam : kTeachHam, text.data(),
                        static_cast<unsigned>(text.size()), 0);
  }

  unsigned score(const std::string& text) { return scoreOf(*engine_, text); }

  void save() {
    engine_->wordHistory()->save();
    engine_->ruleHistory()->save();
  }

  QXEngine& engine() { return *engine_; }
  const std::string& folder() const { return folder_.path(); }

 private:
  TestFolder folder_;
  std::unique_ptr<QXEngine> engine_;
};

// ---- Accuracy

struct Scores {
  std::vector<unsigned> ham;
  std::vector<unsigned> spam;

  void add(TestEngine& engine, const Messages& messages) {
    for (const auto& message : messages) (message.spam ? spam : ham).push_back(engine.score(textOf(message)));
  }
};

double share(const std::vector<unsigned>& scores, unsigned threshold) {
  const auto reached = std::ranges::count_if(scores, [=](unsigned score) { return score >= threshold; });
  return scores.empty() ? 0 : static_cast<double>(reached) / static_cast<double>(scores.size());
}

void printScores(const char* name, const Scores& scores) {
  std::printf("%-26s %9.1f %10.1f%%", name, 1000 * share(scores.ham, kThreshold),
              100 * share(scores.spam, kThreshold));
  for (const double allowed : {0.002, 0.005}) {
    unsigned threshold = 1;
    while (threshold < 100 && share(scores.ham, threshold) > allowed) ++threshold;
    std::printf("   %5.1f%% at %-3u", 100 * share(scores.spam, threshold), threshold);
  }
  std::printf("\n");
}

// ---- Speed and memory

long residentMegabytes() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmRSS:")) return std::atol(line.c_str() + 6) / 1024;
  }
  return 0;
}

struct Sizes {
  size_t least, most;
};
constexpr Sizes kCrowdSizes = {1000, 20000};

std::vector<std::string> messagesOfSize(const Messages& messages, Sizes sizes) {
  std::vector<std::string> texts;
  for (const auto& message : messages) {
    std::string text = textOf(message);
    if (text.size() >= sizes.least && text.size() <= sizes.most) texts.push_back(std::move(text));
  }
  return texts;
}

double medianMicroseconds(TestEngine& engine, const std::vector<std::string>& texts) {
  std::vector<double> times;
  for (int round = 0; round < 5; ++round) {
    for (const auto& text : texts) {
      const auto start = Clock::now();
      engine.score(text);
      times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
    }
  }
  if (times.empty()) return 0;
  std::ranges::nth_element(times, times.begin() + static_cast<ptrdiff_t>(times.size() / 2));
  return times[times.size() / 2];
}

size_t scoredIn(std::chrono::milliseconds time, QXEngine& engine, const std::vector<std::string>& texts) {
  const auto end = Clock::now() + time;
  size_t count = 0;
  for (; Clock::now() < end; ++count) scoreOf(engine, texts[count % texts.size()]);
  return count;
}

size_t scoredByThreads(TestEngine& engine, const std::vector<std::string>& texts) {
  std::vector<size_t> counts(kCrowd);
  std::vector<std::thread> threads;
  for (size_t& count : counts) {
    threads.emplace_back([&] { count = scoredIn(kRoundTime, engine.engine(), texts); });
  }
  for (auto& thread : threads) thread.join();
  size_t sum = 0;
  for (const size_t count : counts) sum += count;
  return sum;
}

// Other processes have engines of their own on the same folder. All begin at one moment, which
// leaves them time to load.
size_t scoredByProcesses(const TestEngine& engine, const char* ham, const char* spam) {
  const auto start = Clock::now() + std::chrono::seconds(2);
  std::vector<FILE*> crowd;
  for (int i = 0; i < kCrowd; ++i) {
    crowd.push_back(popen(
        ("exec " + std::filesystem::read_symlink("/proc/self/exe").string() + " --crowd '" + engine.folder() +
         "' " + std::to_string(start.time_since_epoch().count()) + " '" + ham + "' '" + spam + "'")
            .c_str(),
        "r"));
  }
  size_t sum = 0;
  for (FILE* member : crowd) {
    size_t count = 0;
    if (member && std::fscanf(member, "%zu", &count) == 1) sum += count;
    if (member) pclose(member);
  }
  return sum;
}

int scoreInCrowd(const char* folder, const char* start, const char* ham, const char* spam) {
  const auto texts = messagesOfSize(listMessages(ham, spam), kCrowdSizes);
  QXEngine engine(folder);
  engine.initialize();
  std::this_thread::sleep_until(Clock::time_point(Clock::duration(std::atoll(start))));
  std::printf("%zu\n", scoredIn(kRoundTime, engine, texts));
  return 0;
}

// ---- The table

void measure(const char* ham, const char* spam, const std::string& configuration, size_t parts) {
  const Messages messages = listMessages(ham, spam);
  constexpr size_t kFew = 200;
  Scores untrained, few, most;
  long memory = 0;
  double microseconds = 0;
  size_t threads = 0;
  size_t processes = 0;

  for (size_t part = 0; part < parts; ++part) {
    Messages learnt, unseen;
    for (size_t i = 0; i < messages.size(); ++i) (i % parts == part ? unseen : learnt).push_back(messages[i]);
    TestEngine engine(configuration);
    untrained.add(engine, unseen);

    size_t seen[2] = {0, 0};
    Messages later;
    for (const auto& message : learnt) {
      if (seen[message.spam]++ < kFew) {
        engine.learn(message);
      } else {
        later.push_back(message);
      }
    }
    few.add(engine, unseen);
    for (const auto& message : later) engine.learn(message);
    most.add(engine, unseen);

    memory = std::max(memory, residentMegabytes());
    if (part + 1 < parts) continue;
    microseconds = medianMicroseconds(engine, messagesOfSize(messages, {3500, 4500}));
    const auto texts = messagesOfSize(messages, kCrowdSizes);
    engine.save();
    // In turns, so that whatever else the machine does slows both.
    for (int round = 0; round < kRounds; ++round) {
      processes += scoredByProcesses(engine, ham, spam);
      threads += scoredByThreads(engine, texts);
    }
  }

  std::printf("%zu wanted messages, %zu of spam; marked from %u on\n\n", most.ham.size(), most.spam.size(),
              kThreshold);
  std::printf("%-26s %9s %11s   %-13s   %-13s\n", "", "marked ‰", "caught", "at 2 ‰", "at 5 ‰");
  printScores("untrained", untrained);
  printScores("200 of each learnt", few);
  printScores(parts == 2 ? "half of the mail learnt" : "all other mail learnt", most);
  std::printf("\nmessage of 4 KB            %9.0f microseconds\n", microseconds);
  std::printf("%d threads against processes %6.0f%% (%zu messages a second)\n", kCrowd,
              processes ? 100.0 * static_cast<double>(threads) / static_cast<double>(processes) : 0.0,
              threads * 1000 / (kRounds * static_cast<size_t>(kRoundTime.count())));
  std::printf("memory                     %9ld MB\n", memory);
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 6 && std::string_view(arguments[1]) == "--crowd") {
    return scoreInCrowd(arguments[2], arguments[3], arguments[4], arguments[5]);
  }
  if (count < 3) {
    std::fprintf(stderr, "usage: accuracy HAM SPAM [CONF [PARTS]]\n");
    return 2;
  }
  const int parts = count > 4 ? std::atoi(arguments[4]) : 2;
  measure(arguments[1], arguments[2], count > 3 ? arguments[3] : "examples/conf",
          static_cast<size_t>(std::max(parts, 2)));
}
