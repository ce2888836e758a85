/*
 * Runs a table of checks over one hearing, in order, and notes most of those it leaves out. A
 * check can be dropped because the hearing needs no network, because time is spent, or because the
 * score is already low enough. The origin and the learnt mark are set on the hearing before each
 * row, so evidence is added under those of its own check.
 */
#include "engine/message/checks/checks.h"

#include "engine/message/checks/bulk_check.h"
#include "engine/message/checks/content_checks.h"
#include "engine/message/checks/language_check.h"
#include "engine/message/checks/learnt_checks.h"
#include "engine/message/checks/network_checks.h"
#include "engine/message/checks/rule_checks.h"
#include "engine/message/checks/sender_checks.h"
#include "engine/options/settings.h"

namespace Quellex {
namespace {

using Analysis = EngineSettings::Analysis;

struct Check {
  const char* name;
  void (*run)(Hearing&);
  Origin origin = Origin::content;
  // A score so far of at most `ham_threshold` plus this needs no such check.
  int32_t Analysis::*hamOffset = nullptr;
  bool isLearnt = false;  // its evidence tells what the user's own mail has taught
};

constexpr bool kLearnt = true;

// The order matters: rows with a ham offset are judged by the score that the rows above them have
// built up, so moving one changes when it is left out.
constexpr Check kChecks[] = {
    {"scan", checkScan},
    {"recipient", checkRecipients},
    {"charset", checkCharsets},
    {"phrase", checkPhrases},
    {"rule", checkRules},
    {"learnt", checkHistories, Origin::content, nullptr, kLearnt},
    {"shared", checkGlobalWords},
    {"message", checkMessageOffset, Origin::content, nullptr, kLearnt},
    {"language", checkLanguage, Origin::content, &Analysis::ham_threshold_offset_2},
    {"link", checkListedLinks, Origin::sender},
    {"link", checkDomainLists, Origin::sender},
    {"spoofed", checkSpoofing, Origin::sender},
    {"reputation", checkReputation, Origin::sender},
    {"country", checkCountries, Origin::sender},
    {"network", runNetworkChecks, Origin::network, &Analysis::ham_threshold_offset_1},
    {"bulk", checkBulk, Origin::network, &Analysis::ham_threshold_offset_1},
    {"address", checkAddressHistory, Origin::sender, nullptr, kLearnt},
};

// With a ham_threshold of 20 and an offset of 10, a score of 30 leaves the check out and 31 runs
// it. Rows without an offset are not affected by the score.
bool isWantedAnyway(const Hearing& hearing, const Check& check) {
  const Analysis& analysis = hearing.settings.analysis;
  return check.hamOffset && hearing.scoreSoFar() - analysis.*check.hamOffset <= analysis.ham_threshold;
}

}  // namespace

void runChecks(Hearing& hearing) {
  bool waited = false;  // a silent name server must not cost a sender his history
  for (const Check& check : kChecks) {
    if (check.origin == Origin::network && (hearing.fixed || hearing.forTraining)) continue;
    hearing.origin = check.origin;
    hearing.isLearnt = check.isLearnt;
    // Until a network check has run, spent time stops every check. Afterwards it stops only
    // network ones, so "address" still runs when "network" has used up the time.
    if (hearing.time.isSpent() && (!waited || check.origin == Origin::network)) {
      hearing.add(check.name, {}, 0, "left out: no time");
    } else if (isWantedAnyway(hearing, check)) {
      hearing.add(check.name, {}, 0, "left out: wanted anyway");
    } else {
      check.run(hearing);
      // Set only when a network check really ran, not when it was left out.
      waited |= check.origin == Origin::network;
    }
  }
}

}  // namespace Quellex
