#include "engine/message/checks.h"

#include "engine/message/content_checks.h"
#include "engine/message/learnt_checks.h"
#include "engine/message/rule_checks.h"
#include "engine/message/sender_checks.h"

namespace Quellex {
namespace {

struct Check {
  const char* name;
  void (*run)(Hearing&);
};

constexpr Check kChecks[] = {
    {"scan", checkScan},
    {"recipient", checkRecipients},
    {"charset", checkCharsets},
    {"rule", checkRules},
    {"learnt", checkHistories},
    {"message", checkMessageOffset},
    {"address", checkAddressHistory},
};

}  // namespace

void runChecks(Hearing& hearing) {
  for (const auto& [name, check] : kChecks) {
    if (hearing.time.isSpent()) {
      hearing.add(name, {}, 0, "left out: no time");
    } else {
      check(hearing);
    }
  }
}

}  // namespace Quellex
