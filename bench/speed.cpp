// How fast real mail is scored, with all that a configuration switches on and a full word store:
//
//   speed [--engine | --clients | --start] HAM SPAM [CONF [OTHER_BIN [OTHER_CONF]]]
//   speed --score CONF < NAMES
//
// Every other message is taught, all are scored. What is compared runs in turns, so that both meet the
// same machine, and each figure is the median of its rounds. The engine's yardstick is bogofilter. The
// start is also compared with that of another build's programs, which teach themselves.
// The second form is the engine's side of the first row: it prints score and reasons of each file.
#include <sys/resource.h>

#include <algorithm>
#include <cstdio>
#include <iostream>
#include <set>
#include <vector>

#include "bench/configuration.h"
#include "bench/running_daemon.h"
#include "engine/api/qxcore.h"
#include "engine/base/files.h"
#include "engine/base/test_folder.h"

namespace Quellex {
namespace {

using Texts = std::vector<std::string>;

// Settings of auto_training_threshold, which copyConfiguration puts into a copied configuration.
// measureClients also prints both as the headings of its columns.
constexpr const char* kLearnsNothing = "0:100";
constexpr const char* kLearnsAlone = "10:98";

// ---- Figures

class Series {
 public:
  void add(double value) { values_.push_back(value); }
  void add(const Series& other) { values_.insert(values_.end(), other.values_.begin(), other.values_.end()); }
  double count() const { return static_cast<double>(values_.size()); }
  // Not const, since quantile sorts the values in place.
  double median() { return quantile(50); }
  // Needs at least one value and a percent below 100, or the index leaves the array. The index is
  // rounded down: 7 rounds give 7 * 50 / 100 = 3, the middle one, and 1,000 times at 99 percent
  // give the one at 990. Of an even number of values, the median is the upper of the two in the
  // middle.
  double quantile(size_t percent) {
    std::ranges::sort(values_);
    return values_[values_.size() * percent / 100];
  }

 private:
  std::vector<double> values_;
};

// An empty second title leaves out the word "ratio" as well, for tables with a single column.
void printHeading(const char* title, const char* first, const char* second) {
  std::printf("\n%-58s %10s %10s %6s\n", title, first, second, *second ? "ratio" : "");
}

// The ratio is first to second. Above 1 the first is better where the row holds a rate, and worse
// where it holds a time or memory.
void printRow(const char* name, double first, double second, int decimals = 0) {
  std::printf("  %-56s %10.*f %10.*f %6.2f\n", name, decimals, first, decimals, second, first / second);
}

double secondsNow() { return static_cast<double>(platform::monotonicMicroseconds()) / 1e6; }

// ---- Mail, and who has learnt it

Texts filesOf(const std::string& folder) {
  // A folder is listed in no certain order. The set sorts the paths, so that the same folders
  // always give the same lessons and the same turns.
  const std::set<std::filesystem::path> files(std::filesystem::directory_iterator(folder), {});
  return {files.begin(), files.end()};
}

struct Corpus {
  // The two kinds are mixed evenly, as mail arrives.
  Corpus(const std::string& hamFolder, const std::string& spamFolder) {
    const Texts ham = filesOf(hamFolder), spam = filesOf(spamFolder);
    // The mixing below relies on this: with no ham, both products would stay 0 and the loop would
    // reach for a ham file that is not there.
    if (ham.empty() || spam.empty()) throw std::runtime_error("A folder holds no mail");
    for (size_t h = 0, s = 0; h < ham.size() || s < spam.size();) {
      // Takes spam when its share used so far is behind that of ham; the products spare a
      // division. 4 ham and 2 spam come out as H S H H S H. Once one kind is used up, the
      // comparison can only choose the other, so neither index runs past its end.
      const bool isSpam = s * ham.size() < h * spam.size();
      const size_t index = isSpam ? s++ : h++;
      files.push_back((isSpam ? spam : ham)[index]);
      // The index counts within its kind, so the first, third and fifth of ham and of spam are
      // taught, and each kind has at least one lesson.
      if (index % 2 == 0) lessons.push_back({files.back(), isSpam});
    }
  }

  // bogofilter is taught one kind a run, so the lessons have to be parted again. Their order is
  // kept.
  Texts lessonFiles(bool isSpam) const {
    Texts names;
    for (const Lesson& lesson : lessons) {
      if (lesson.isSpam == isSpam) names.push_back(lesson.file);
    }
    return names;
  }

  struct Lesson {
    std::string file;
    bool isSpam;
  };
  Texts files;
  std::vector<Lesson> lessons;
};

std::string scoreRequest(const std::string& file) {
  return EngineRequest("qx_score3").addMail(readFile(file).value()).text();
}

// The programs of a build, and a configuration that their daemon was taught in.
class TaughtBuild {
 public:
  TaughtBuild(std::string folderOfPrograms, const std::string& configuration, const Corpus& corpus)
      : programs(std::move(folderOfPrograms)) {
    // The lessons are given under kLearnsNothing. The threshold that a round wants is set later,
    // by copyTo.
    copyConfiguration(configuration, folder_ / "conf", kLearnsNothing);
    // Starter data is looked for beside the folder of the programs, and a build without it is
    // taught all the same.
    if (const auto share = programs + "/../share"; std::filesystem::exists(share)) {
      addStarterData(share, folder_ / "conf");
    }
    // Its scope ends with the constructor, so no copyTo can read the folder while this object
    // still exists.
    const RunningDaemon daemon(programs, folder_.path());
    for (const auto& [file, isSpam] : corpus.lessons) {
      EngineRequest request("qx_addmessage2");
      // The sign tells the kinds apart: spam is added with 200, ham with -200.
      request.add("qx_offset", isSpam ? "200" : "-200").addMail(readFile(file).value());
      exchange(daemon.port(), request.text());
    }
  }

  // So that no round meets what another has learnt.
  void copyTo(const TestFolder& folder, const char* learnsAlone) const {
    // Copies the taught folder and replaces only the threshold, so one teaching serves all the
    // rounds.
    copyConfiguration(folder_ / "conf", folder / "conf", learnsAlone);
  }

  const std::string programs;

 private:
  TestFolder folder_;
};

// ---- The engine on one thread

int scoreNamedFiles(const char* configuration) {
  void* engine = QX_constructor("speed", configuration);
  if (QX_initialize(engine) != QX_OK) throw std::runtime_error("The engine does not start");
  // Input goes through cin alone and output through printf alone, so the two libraries need not be
  // kept in step, which would slow down the reading.
  std::ios::sync_with_stdio(false);
  for (std::string name; std::getline(std::cin, name);) {
    void* message = QX_getMessage(engine, 0, readFile(name).value().c_str(), 0);
    // Score and reasons have values from the start, as the calls below are not asked whether they
    // succeeded. If they write nothing, the line shows 0 and no reasons.
    unsigned score = 0;
    char reasons[8'192] = "";
    // Goes in as the room in the buffer; it is passed by address, so the call can change it. That
    // is why it is set anew for each message.
    unsigned size = sizeof reasons;
    QX_score3(message, 0, &score);
    QX_getMessageInfo(message, "scoring_summary", reasons, &size);
    QX_delMessage(message);
    std::printf("%s %u %s\n", name.c_str(), score, reasons);
  }
  QX_destructor(engine);
  return 0;
}

// User and system time together. The kernel adds a child only when it has ended and been waited
// for, so a difference is complete only if it is taken after wait().
double processorSecondsOfChildren() {
  rusage usage{};
  ::getrusage(RUSAGE_CHILDREN, &usage);
  return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
         static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

// Runs of a program that reads the names of files from its input.
struct BulkRuns {
  void run(const Texts& command, const Texts& files) {
    const TestFolder folder;
    std::string names;
    for (const std::string& file : files) names += file + '\n';
    writeStringToFile(names, folder / "names");
    // The shell takes the word after the script as $0, here the list of names, and the rest as $@,
    // here the command. With exec the program replaces the shell, so the exit status and the
    // processor time are its own.
    Texts words = {"sh", "-c", R"(exec "$@" < "$0" > /dev/null)", folder / "names"};
    words.insert(words.end(), command.begin(), command.end());

    // The clocks start only now, so that writing the list is not measured.
    const double start = secondsNow(), processorStart = processorSecondsOfChildren();
    constexpr int kLastVerdict = 2;  // bogofilter ends with that of the last message
    // bogofilter ends with 0, 1 or 2 for its verdicts and 3 for an error. The shell ends with 127
    // when it finds no such program, and main below with 3 after an exception, so these are all
    // taken as failures.
    if (platform::ChildProcess::start({.words = words}).value().wait() > kLastVerdict) {
      throw std::runtime_error(command.front() + " is not installed, or has failed");
    }
    seconds.add(secondsNow() - start);
    processorSeconds.add(processorSecondsOfChildren() - processorStart);
  }

  Series seconds;
  Series processorSeconds;
};

void measureEngine(const TaughtBuild& build, const Corpus& corpus) {
  constexpr int kRounds = 7;
  const TestFolder wordList;
  // -C keeps the user's own configuration out, -d names the word list, and -b reads the names of
  // files from the input, as --score does.
  const auto bogofilter = [&](const char* task) {
    return Texts{"bogofilter", "-C", "-d", wordList.path(), task, "-b"};
  };
  // Both teachings go to throwaway objects, so their times enter no figure. They must come before
  // the rounds, which score with this word list.
  BulkRuns().run(bogofilter("-n"), corpus.lessonFiles(false));
  BulkRuns().run(bogofilter("-s"), corpus.lessonFiles(true));

  // Each run gets a fresh copy of the taught folder. It is made before runs.run starts its clocks
  // and therefore costs nothing in the figures.
  const auto runEngine = [&](BulkRuns& runs, const char* learnsAlone, const Texts& files) {
    const TestFolder folder;
    build.copyTo(folder, learnsAlone);
    // This program calls itself, so that the engine runs as a whole process, just as bogofilter
    // does.
    runs.run({platform::ownProgramPath(), "--score", folder / "conf"}, files);
  };
  // A run over a single message costs little more than the start and the end of the program.
  const Texts one = {corpus.files.front()};
  BulkRuns own, ownStart, learning, peer, peerStart;
  for (int round = 0; round < kRounds; ++round) {
    runEngine(own, kLearnsNothing, corpus.files);
    peer.run(bogofilter("-T"), corpus.files);
    runEngine(learning, kLearnsAlone, corpus.files);
    runEngine(ownStart, kLearnsNothing, one);
    peerStart.run(bogofilter("-T"), one);
  }

  const auto count = static_cast<double>(corpus.files.size());
  printHeading("One thread reads and scores the files: messages a second", "engine", "bogofilter");
  printRow("whole programs, neither learns", count / own.seconds.median(), count / peer.seconds.median());
  printRow("  by processor time", count / own.processorSeconds.median(),
           count / peer.processorSeconds.median());
  // Takes the time of the run with one message from that of the whole run. With 1,000 messages in
  // 5 s, and 1 s for one, the rate is 1,000 / 4 = 250 instead of 200 a second.
  printRow("  without start and end", count / (own.seconds.median() - ownStart.seconds.median()),
           count / (peer.seconds.median() - peerStart.seconds.median()));
  printRow("whole programs, only the engine learns (10:98) and saves", count / learning.seconds.median(),
           count / peer.seconds.median());
  printRow("  by processor time", count / learning.processorSeconds.median(),
           count / peer.processorSeconds.median());
}

// ---- Clients of the daemon

struct CrowdRuns {
  void run(const TaughtBuild& build, const char* learnsAlone, const Texts& requests) {
    constexpr size_t kClients = 8;
    constexpr double kSeconds = 12;  // the engine looks every five whether it has to save
    const TestFolder folder;
    // The copy has to be complete before the daemon starts on it.
    build.copyTo(folder, learnsAlone);
    const RunningDaemon daemon(build.programs, folder.path());
    const double end = secondsNow() + kSeconds;
    const auto askUntilEnd = [&](size_t next, Series& times) {
      // No request begins after the end, but one that began before it is finished and counted. The
      // new start is read after the time was stored, so that storing is not measured.
      for (double start = secondsNow(); start < end; start = secondsNow()) {
        exchange(daemon.port(), requests[next++ % requests.size()]);
        times.add(1'000 * (secondsNow() - start));
      }
    };
    // One series for each client, so that they need no lock. The vector has its full size before
    // the first thread starts, and the references stay valid.
    std::vector<Series> times(kClients);
    std::vector<std::thread> clients;
    for (size_t i = 0; i < kClients; ++i) {
      // The clients begin at different places of the list: with 800 requests they start at 0, 100,
      // 200 and so on, and so do not all ask for the same message at once. A thread copies its
      // arguments, hence std::ref.
      clients.emplace_back(askUntilEnd, i * requests.size() / kClients, std::ref(times[i]));
    }
    Series all;
    for (size_t i = 0; i < kClients; ++i) {
      // A series may be read only after its thread has ended.
      clients[i].join();
      all.add(times[i]);
    }
    rate.add(all.count() / kSeconds);
    usual.add(all.median());
    slowest.add(all.quantile(99));
    // Read while the daemon still runs. VmRSS is what it holds now, VmHWM the most it has held.
    resident.add(daemon.megabytes("VmRSS"));
    peak.add(daemon.megabytes("VmHWM"));
  }

  // Each run adds one value to each, so their medians are medians of rounds, while usual and
  // slowest were first taken over all requests of the run.
  Series rate, usual, slowest, resident, peak;
};

void measureClients(const TaughtBuild& build, const Corpus& corpus) {
  constexpr int kRounds = 3;
  Texts requests;
  // All requests are built beforehand, so the clients spend no time on reading files.
  for (const std::string& file : corpus.files) requests.push_back(scoreRequest(file));
  CrowdRuns learning, plain;
  for (int round = 0; round < kRounds; ++round) {
    learning.run(build, kLearnsAlone, requests);
    plain.run(build, kLearnsNothing, requests);
  }
  printHeading("Eight clients of the daemon, by auto_training_threshold", kLearnsAlone, kLearnsNothing);
  printRow("messages a second", learning.rate.median(), plain.rate.median());
  printRow("median, ms", learning.usual.median(), plain.usual.median(), 2);
  printRow("slowest hundredth, ms", learning.slowest.median(), plain.slowest.median(), 2);
  printRow("the daemon's memory at the end, MB", learning.resident.median(), plain.resident.median(), 1);
  printRow("  at its peak", learning.peak.median(), plain.peak.median(), 1);
}

// ---- The start

double millisecondsToFirstScore(const TaughtBuild& build, const std::string& request) {
  const TestFolder folder;
  build.copyTo(folder, kLearnsAlone);
  const RunningDaemon daemon(build.programs, folder.path());
  exchange(daemon.port(), request);
  return 1'000 * daemon.secondsSinceStart();
}

void measureStart(const TaughtBuild& build, const std::optional<TaughtBuild>& other, const Corpus& corpus) {
  constexpr int kRounds = 11;
  constexpr const char* kRow = "to the first score, ms";
  const std::string request = scoreRequest(corpus.files.back());
  Series own, others;
  for (int round = 0; round < kRounds; ++round) {
    own.add(millisecondsToFirstScore(build, request));
    // Both builds get the same request, one right after the other, in each round.
    if (other) others.add(millisecondsToFirstScore(*other, request));
  }
  printHeading("The daemon's start", "this build", other ? "the other" : "");
  if (other) {
    printRow(kRow, own.median(), others.median());
  } else {
    std::printf("  %-56s %10.0f\n", kRow, own.median());
  }
}

int run(Texts arguments) {
  std::string only;
  if (!arguments.empty() && arguments.front().starts_with("--")) {
    only = arguments.front();
    arguments.erase(arguments.begin());
  }
  // Asked first, as this form has one argument and needs no mail folders. With any other number of
  // arguments, --score falls through to the usage, since it is not in the set below.
  if (only == "--score" && arguments.size() == 1) return scoreNamedFiles(arguments[0].c_str());
  if (arguments.size() < 2 || !std::set<std::string>{"", "--engine", "--clients", "--start"}.contains(only)) {
    std::fputs("usage: speed [--engine | --clients | --start] HAM SPAM [CONF [OTHER_BIN [OTHER_CONF]]]\n",
               stderr);
    return 2;
  }
  // Without a switch all three parts run.
  const auto wanted = [&](const char* part) { return only.empty() || only == part; };
  const Corpus corpus(arguments[0], arguments[1]);
  // The default is relative to the folder in which the program is started.
  const std::string configuration = arguments.size() > 2 ? arguments[2] : "examples/conf";
  const TaughtBuild build(platform::ownProgramFolder() + "../bin", configuration, corpus);
  std::printf("%zu messages, %zu of them taught\n", corpus.files.size(), corpus.lessons.size());

  if (wanted("--engine")) measureEngine(build, corpus);
  if (wanted("--clients")) measureClients(build, corpus);
  if (wanted("--start")) {
    // Teaching another build takes time, so it is done only for the part that uses it. Without a
    // configuration of its own it gets that of this build.
    std::optional<TaughtBuild> other;
    if (arguments.size() > 3) {
      other.emplace(arguments[3], arguments.size() > 4 ? arguments[4] : configuration, corpus);
    }
    measureStart(build, other, corpus);
  }
  return 0;
}

}  // namespace
}  // namespace Quellex

int main(int count, char** arguments) {
  try {
    // Leaves out the program's own name.
    return Quellex::run({arguments + 1, arguments + count});
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    // Must stay above kLastVerdict: measureEngine starts this program too, and knows by the status
    // that a run has failed.
    return 3;
  }
}
