/*
 * Runs a scanner's built-in rules over the start of a raw message and turns the hits into ids of
 * the caller's rules. A caller finds its rule's text among the loaded names and registers that
 * number with its own id. This has to be done before threads scan, since scanning reads the map
 * without a lock.
 */
#include "engine/message/content/qx_kalto.h"

#include "engine/base/log.h"
#include "engine/kalto/scanner/kalto.h"

namespace Quellex {
namespace {

void logHit(const kalto_hit& hit, int32_t ruleId, QXLog& log) {
  constexpr int kLevel = 8;
  if (log.verboseLevel() < kLevel) return;
  const std::string_view rule = kalto_rule_regexp(hit.rule_id);
  debugLog(log, kLevel, "Hit ruleID %d\t%d\t%d\t%s\t%s%s\n", hit.rule_id, ruleId, hit.count, hit.text.c_str(),
           rule.empty() ? "NOREGEXP" : "regexp: ", std::string(rule).c_str());
}

}  // namespace

QXKalto::QXKalto(int scannerCount) : context_(kalto_init(scannerCount)) {}

const TextMap<int>& QXKalto::loadRuleNames() {
  static const TextMap<int> names = [] {
    constexpr kalto_id_range kOffered[] = {
        {KALTO_BODY_RULES.first, 19622}, KALTO_FROM_RULES, KALTO_SUBJECT_RULES};
    TextMap<int> numbers;
    for (const auto& [first, last] : kOffered) {
      // Where several built-in rules share one text, emplace keeps the number that comes first.
      for (int id = first; id <= last; ++id) numbers.emplace(kalto_rule_regexp(id), id);
    }
    return numbers;
  }();
  return names;
}

void QXKalto::scan(std::string_view rawMessage, Findings& findings, QXLog& log) const {
  constexpr size_t kLongest = 100'000;
  const kalto_lent_scanner scanner(kalto_start_process_message(*context_, rawMessage.substr(0, kLongest)));
  if (!scanner) {
    debugLog(log, 5, "kalto_start_process_message failed\n");
    return;
  }
  kalto_scan_message(*scanner);
  findings.kaltoRan = true;
  for (const kalto_hit* hit : kalto_hits(*scanner)) {
    const auto rule = ruleIds_.find(hit->rule_id);
    // A hit that nobody registered is only logged, with 0 for the rule.
    if (rule != ruleIds_.end()) findings.ruleIds.push_back(rule->second);
    logHit(*hit, rule == ruleIds_.end() ? 0 : rule->second, log);
  }
}

}  // namespace Quellex
