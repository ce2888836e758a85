// How well and how fast the engine tells spam from wanted mail. Run it in the project's folder:
//
//   accuracy HAM SPAM [CONF [TODAY]]     the table of docs/scoring.md
//   accuracy --untrained FOLDER [CONF]   how much of a folder a fresh engine marks
//   accuracy --speed HAM SPAM [CONF]     threads against processes
//
// HAM, SPAM and FOLDER hold raw messages. CONF is the configuration to measure, examples/conf unless
// named; as an installation does, it gets the starter data of the sets that it lacks. TODAY holds recent
// spam in spam/ and the HTML of wanted mail, without header, in wanted-html/. No message is scored by an
// engine that has learnt it.
#include <algorithm>
#include <cstdio>
#include <string_view>

#include "bench/accuracy_speed.h"
#include "bench/accuracy_trial.h"

namespace Quellex {
namespace {

constexpr unsigned kDraws = 9;
constexpr const char* kNothingAlone = "0:100";  // no score lies outside, so the engine learns nothing alone

// How many of the tried messages were judged wrongly: wanted mail that was marked, or spam that was not.
struct Errors {
  size_t errors = 0;
  size_t mails = 0;

  Errors() = default;
  Errors(Trial& trial, const Mails& tried) { add(trial, tried); }

  void add(bool isError) {
    errors += isError;
    ++mails;
  }
  void add(Trial& trial, const Mails& tried) {
    for (const Mail& mail : tried) add(trial.errs(mail));
  }
};

// The draw in this place, from the fewest errors to the most.
Errors ranked(std::vector<Errors> draws, size_t place) {
  std::ranges::sort(draws, {}, &Errors::errors);
  return draws[place];
}
Errors median(const std::vector<Errors>& draws) { return ranked(draws, kDraws / 2); }
Errors worst(const std::vector<Errors>& draws) { return ranked(draws, draws.size() - 1); }

void printRow(const std::string& name, const Errors& missed, const Errors& marked) {
  std::printf("%-58s", name.c_str());
  for (const auto& [errors, mails] : {missed, marked}) {
    if (mails == 0) {
      std::printf("%24s", "");
    } else {
      std::printf("%8.2f%% %5zu of %-5zu", 100.0 * static_cast<double>(errors) / static_cast<double>(mails),
                  errors, mails);
    }
  }
  std::printf("\n");
}

struct Table {
  std::string configuration;
  Mails ham;
  Mails spam;
  Mails examples = readFolder("examples/mail/wanted", false);
  Mails todaysSpam{};
  Mails bodies{};

  void print() const {
    std::printf("%-58s   %-24s%s\n", "after", "spam missed", "wanted marked");
    untrained();
    fewLessons();
    halves();
    for (const char* learnsAlone : {kNothingAlone, kAsShipped}) inOrderOfTime(50, learnsAlone, true);
    for (const char* learnsAlone : {kNothingAlone, kAsShipped}) inOrderOfTime(100, learnsAlone, false);
    for (const char* learnsAlone : {kNothingAlone, kAsShipped}) oneSided(learnsAlone);
    unknownSorts("100 of each (median)", median,
                 [&](unsigned draw) { return drawn(ham, 100, draw) + drawn(spam, 100, draw); });
    unknownSorts("200 of each, one From (worst)", worst,
                 [&](unsigned draw) { return letters(draw) + drawn(spam, 200, draw); });
    if (!bodies.empty()) lettersAndReceipts();
  }

  static Mails drawn(const Mails& mails, size_t count, unsigned draw) {
    return slice(shuffled(mails, draw), 0, count);
  }
  Mails letters(unsigned draw) const { return fromOneSender(drawn(ham, 200, draw)); }

  // The starter rules were made with the first message of every two at hand. So the other half shows better
  // what they do with new mail.
  void untrained() const {
    Trial trial(configuration);
    printRow("nothing", {trial, spam}, {trial, ham});
    if (bodies.empty()) return;
    printRow("nothing; today's spam, the bodies", {trial, todaysSpam}, {trial, bodies});
    printRow("nothing; the other half of today's spam and of HAM", {trial, everyOther(todaysSpam, 1)},
             {trial, everyOther(ham, 1)});
  }

  void fewLessons() const {
    constexpr size_t kFew = 200;
    Errors missed, marked;
    for (unsigned draw = 0; draw < kDraws; ++draw) {
      Trial trial(configuration);
      trial.learn(shuffled(drawn(ham, kFew, draw) + drawn(spam, kFew, draw), draw));
      missed.add(trial, slice(shuffled(spam, draw), kFew));
      marked.add(trial, slice(shuffled(ham, draw), kFew));
    }
    printRow("200 of each", missed, marked);
  }

  void halves() const {
    Errors missed, marked, copiedText, copiedFields;
    for (unsigned draw = 0; draw < kDraws; ++draw) {
      const Mails wanted = shuffled(ham, draw), unwanted = shuffled(spam, draw);
      Trial trial(configuration);
      trial.learn(shuffled(everyOther(wanted, 0) + everyOther(unwanted, 0), draw));
      const Mails newHam = everyOther(wanted, 1), newSpam = everyOther(unwanted, 1);
      missed.add(trial, newSpam);
      marked.add(trial, newHam);
      copiedText.add(trial, withCopiedText(newSpam, newHam));
      copiedFields.add(trial, withCopiedFields(newSpam, newHam));
    }
    printRow("half of the mail", missed, marked);
    printRow("half of the mail; spam with copied text", copiedText, {});
    printRow("half of the mail; spam with copied fields", copiedFields, {});
  }

  void inOrderOfTime(size_t sorted, const char* learnsAlone, bool isCorrected) const {
    Trial trial(configuration, learnsAlone);
    Mails later;
    size_t seen[2] = {};
    for (const Mail& mail : inOrderOfArrival(ham + spam)) {
      seen[mail.isSpam]++ < sorted ? trial.learn(mail) : later.push_back(mail);
    }
    Errors missed, marked;
    for (const Mail& mail : later) {
      const bool isError = trial.errs(mail);
      (mail.isSpam ? missed : marked).add(isError);
      if (isError && isCorrected) trial.learn(mail);
    }
    printRow("the first " + std::to_string(sorted) + " of each, then " +
                 (isCorrected ? "corrections" : "no lessons") + nameOf(learnsAlone),
             missed, marked);
  }

  static std::string nameOf(const char* learnsAlone) {
    return learnsAlone == std::string_view(kAsShipped) ? "; learning alone" : "";
  }

  // A person has sorted wanted mail of one kind only, such as his own letters or the mail of one list. Then
  // all the rest arrives, and nobody corrects.
  void oneSided(const char* learnsAlone) const {
    constexpr size_t kLessons = 200, kLargeList = 100;
    std::vector<Errors> missed, marked;
    const auto tryOn = [&](const Mails& lessons, const Mails& others, unsigned draw) {
      const Mails unwanted = shuffled(spam, draw);
      Trial trial(configuration, learnsAlone);
      trial.learn(shuffled(lessons + slice(unwanted, 0, kLessons), draw));
      Errors ofSpam, ofHam;
      for (const Mail& mail : shuffled(others + slice(unwanted, kLessons), draw))
        (mail.isSpam ? ofSpam : ofHam).add(trial.errs(mail));
      missed.push_back(ofSpam);
      marked.push_back(ofHam);
    };
    const auto printWorst = [&](const std::string& name) {
      printRow("200 of each, " + name + " (worst)" + nameOf(learnsAlone), worst(missed), worst(marked));
      missed.clear();
      marked.clear();
    };

    for (const size_t people : {1, 8}) {
      for (unsigned draw = 0; draw < kDraws; ++draw) {
        const Mails wanted = shuffled(ham, draw);
        tryOn(asSent(slice(wanted, 0, kLessons), people), slice(wanted, kLessons), draw);
      }
      printWorst("as sent by " + std::to_string(people));
    }
    for (const auto& [ofList, others] : byList(ham, kLargeList)) {
      const Mails wanted = shuffled(ofList, 0);
      tryOn(slice(wanted, 0, kLessons), slice(wanted, kLessons) + others, 0);
    }
    if (!marked.empty()) printWorst("of one list");
  }

  // Tries the examples and the bodies: wanted mail that is unlike all that was learnt.
  template <class Choice, class Lessons>
  void unknownSorts(const std::string& name, Choice chosen, Lessons lessons) const {
    std::vector<Errors> ofExamples, ofBodies;
    for (unsigned draw = 0; draw < kDraws; ++draw) {
      Trial trial(configuration);
      trial.learn(lessons(draw));
      ofExamples.emplace_back(trial, examples);
      ofBodies.emplace_back(trial, bodies);
    }
    printRow(name + "; the examples", {}, chosen(ofExamples));
    if (!bodies.empty()) printRow(name + "; the bodies", {}, chosen(ofBodies));
  }

  void lettersAndReceipts() const {
    constexpr size_t kSpam = 200, kReceipts = 30;
    std::vector<Errors> missed, marked, ofExamples;
    for (unsigned draw = 0; draw < kDraws; ++draw) {
      Trial trial(configuration);
      trial.learn(letters(draw) + drawn(todaysSpam, kSpam, draw) + drawn(bodies, kReceipts, draw));
      missed.emplace_back(trial, slice(shuffled(todaysSpam, draw), kSpam));
      marked.emplace_back(trial, slice(shuffled(bodies, draw), kReceipts));
      ofExamples.emplace_back(trial, examples);
    }
    printRow("one From, today's spam, 30 bodies; the others (median)", median(missed), median(marked));
    printRow("one From, today's spam, 30 bodies; the examples (median)", {}, median(ofExamples));
  }
};

int run(const std::vector<const char*>& arguments) {
  const std::string_view first = arguments.empty() ? "" : arguments[0];
  const auto configuration = [&](size_t place) {
    return place < arguments.size() ? arguments[place] : "examples/conf";
  };
  if (first == "--crowd" && arguments.size() == 5) {
    scoreInCrowd(arguments[1], arguments[2], arguments[3], arguments[4]);
  } else if (first == "--speed" && arguments.size() >= 3) {
    measureSpeed(arguments[1], arguments[2], configuration(3));
  } else if (first == "--untrained" && arguments.size() >= 2) {
    Trial trial(configuration(2));
    printRow("marked by a fresh engine", {}, {trial, readFolder(arguments[1], false)});
  } else if (!first.starts_with('-') && arguments.size() >= 2) {
    Table table{configuration(2), readFolder(arguments[0], false), readFolder(arguments[1], true)};
    if (arguments.size() > 3) {
      const std::filesystem::path today = arguments[3];
      table.todaysSpam = readFolder(today / "spam", true);
      table.bodies = underSignedHeaders(readFolder(today / "wanted-html", false));
    }
    table.print();
  } else {
    std::fprintf(
        stderr,
        "usage: accuracy HAM SPAM [CONF [TODAY]] | --untrained FOLDER [CONF] | --speed HAM SPAM [CONF]\n");
    return 2;
  }
  return 0;
}

}  // namespace
}  // namespace Quellex

int main(int count, char** arguments) { return Quellex::run({arguments + 1, arguments + count}); }
