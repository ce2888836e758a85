/*
 * Compares how many messages one engine scores when threads share it with how many the same number
 * of processes score, each with its own engine on the same folder. measureSpeed trains a Trial,
 * then starts its own executable with --crowd in every round. Each such process ends up in
 * scoreInCrowd and prints its count, which the parent reads through a pipe.
 */
#include "bench/accuracy_speed.h"

#include <chrono>
#include <cstdio>
#include <thread>

#include "bench/accuracy_trial.h"

namespace Quellex {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kCrowd = 8;  // threads, or processes
constexpr int kRounds = 4;
constexpr std::chrono::milliseconds kRoundTime(1000);

struct Sizes {
  size_t least, most;
};
constexpr Sizes kCrowdSizes = {1000, 20000};

std::vector<std::string> messagesOfSize(const Mails& mails, Sizes sizes) {
  std::vector<std::string> texts;
  for (const Mail& mail : mails) {
    if (mail.text.size() >= sizes.least && mail.text.size() <= sizes.most) texts.push_back(mail.text);
  }
  return texts;
}

// `texts` must not be empty. The clock is read before each message, so the last one may run over
// the time and still counts.
size_t scoredIn(std::chrono::milliseconds time, QXEngine& engine, const std::vector<std::string>& texts) {
  const auto end = Clock::now() + time;
  size_t count = 0;
  for (; Clock::now() < end; ++count) scoreOf(engine, texts[count % texts.size()]);
  return count;
}

size_t scoredByThreads(Trial& engine, const std::vector<std::string>& texts) {
  // The vector has its full size before any thread starts, so the references into it stay valid.
  // Each thread writes its own element, and the sum is taken after all have joined.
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
size_t scoredByProcesses(const Trial& engine, const char* ham, const char* spam) {
  const auto start = Clock::now() + std::chrono::seconds(2);
  std::vector<FILE*> crowd;
  for (int i = 0; i < kCrowd; ++i) {
    // The link is resolved here because in the shell that popen starts, /proc/self would be the
    // shell. The start time passes as bare clock ticks, which works since processes on one Linux
    // machine share the steady clock.
    crowd.push_back(popen(
        ("exec " + std::filesystem::read_symlink("/proc/self/exe").string() + " --crowd '" + engine.folder() +
         "' " + std::to_string(start.time_since_epoch().count()) + " '" + ham + "' '" + spam + "'")
            .c_str(),
        "r"));
  }
  size_t sum = 0;
  for (FILE* member : crowd) {
    size_t count = 0;
    // Reading waits until the member has printed. One that failed to start or print adds nothing.
    if (member && std::fscanf(member, "%zu", &count) == 1) sum += count;
    if (member) pclose(member);
  }
  return sum;
}

}  // namespace

void scoreInCrowd(const char* folder, const char* start, const char* ham, const char* spam) {
  const auto texts = messagesOfSize(readFolder(ham, false) + readFolder(spam, true), kCrowdSizes);
  QXEngine engine(folder);
  engine.initialize();
  // Loading comes before this wait. If it took longer than the start allows, the wait ends at once
  // and scoring begins late.
  std::this_thread::sleep_until(Clock::time_point(Clock::duration(std::atoll(start))));
  // The parent parses the first thing on standard output, so nothing may be printed before this
  // number.
  std::printf("%zu\n", scoredIn(kRoundTime, engine, texts));
}

void measureSpeed(const char* ham, const char* spam, const std::string& configuration) {
  // The fixed seed gives the same mixture each time; unshuffled, all ham would come before all
  // spam.
  const Mails mails = shuffled(readFolder(ham, false) + readFolder(spam, true), 1);
  Trial trial(configuration);
  trial.learn(everyOther(mails, 0));
  const auto texts = messagesOfSize(mails, kCrowdSizes);
  // The processes load their engines from the folder, so what was learnt is flushed before they
  // start.
  trial.engine().flushTrainingWriteBuffer();
  size_t threads = 0;
  size_t processes = 0;
  // Both are measured in turns, so that whatever else the machine does slows both.
  for (int round = 0; round < kRounds; ++round) {
    processes += scoredByProcesses(trial, ham, spam);
    threads += scoredByThreads(trial, texts);
  }
  // 40,000 messages by threads against 50,000 by processes print 80%, and over four rounds of 1000
  // ms 10,000 a second.
  std::printf("%d threads against processes %6.0f%% (%zu messages a second)\n", kCrowd,
              processes ? 100.0 * static_cast<double>(threads) / static_cast<double>(processes) : 0.0,
              threads * 1000 / (kRounds * static_cast<size_t>(kRoundTime.count())));
}

}  // namespace Quellex
