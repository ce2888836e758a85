/*
 * Runs the checks on one hearing in the order of the table. The order counts, because a check such
 * as checkBulk reads the score that earlier ones have built up.
 */
#include "engine/message/checks.h"

#include "engine/message/bulk_check.h"
#include "engine/message/content_checks.h"
#include "engine/message/language_check.h"
#include "engine/message/learnt_checks.h"
#include "engine/message/network_checks.h"
#include "engine/message/rule_checks.h"
#include "engine/message/sender_checks.h"

namespace Quellex {
namespace {

struct Check {
  const char* name;
  void (*run)(Hearing&);
  Origin origin = Origin::content;
};

constexpr Check kChecks[] = {
    {"scan", checkScan},
    {"recipient", checkRecipients},
    {"charset", checkCharsets},
    {"language", checkLanguage},
    {"phrase", checkPhrases},
    {"rule", checkRules},
    {"learnt", checkHistories},
    {"message", checkMessageOffset},
    {"link", checkDomainLists, Origin::sender},
    {"spoofed", checkSpoofing, Origin::sender},
    {"reputation", checkReputation, Origin::sender},
    {"country", checkCountries, Origin::sender},
    {"network", runNetworkChecks, Origin::network},
    {"bulk", checkBulk, Origin::network},
    {"address", checkAddressHistory, Origin::sender},
};

}  // namespace

void runChecks(Hearing& hearing) {
  bool waited = false;  // a silent name server must not cost a sender his history
  for (const auto& [name, check, origin] : kChecks) {
    // Skipped without a note, unlike a check that lacks time.
    if (origin == Origin::network && (hearing.fixed || hearing.forTraining)) continue;
    hearing.origin = origin;
    // Time that runs out before any network check has run stops all later checks. Once one has
    // run, it stops just the network ones: if "network" uses up the time, "bulk" is left out but
    // "address" still runs.
    if (hearing.time.isSpent() && (!waited || origin == Origin::network)) {
      hearing.add(name, {}, 0, "left out: no time");
    } else {
      check(hearing);
      waited |= origin == Origin::network;
    }
  }
}

}  // namespace Quellex
