#include "engine/message/checks/rule_checks.h"

#include <algorithm>
#include <set>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/message/checks/learnt_checks.h"
#include "engine/message/checks/rule_run.h"
#include "engine/message/reading/traits.h"
#include "engine/options/settings.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

constexpr int kDiagnosisLevel = 3;

RuleRunOptions optionsOf(const Hearing& hearing) {
  const EngineSettings& settings = hearing.settings;
  QXLog& log = hearing.engine.log();
  RuleRunOptions options{.mayGoOn = [&hearing] { return !hearing.time.isSpent(); },
                         .runsExpressions = !settings.rules.dbg_simpcre};
  if (settings.rules.dbg_spamcompiler_skipped) {
    options.skipped = [&log](const QXRule& rule) {
      debugLog(log, kDiagnosisLevel, "Rule %d skipped: its words don't occur\n", rule.id);
    };
  }
  if (settings.rules.track_rule_performance == Access::no) return options;

  const bool counts = settings.rules.track_rule_performance == Access::readWrite;
  options.ran = [&log, &engine = hearing.engine, counts](const QXRule& rule, bool hit, uint32_t micros) {
    debugLog(log, kDiagnosisLevel, "Rule %d: hit %d, %u microseconds\n", rule.id, hit, micros);
    if (counts) engine.countRule(rule.id, hit, micros);
  };
  return options;
}

// Tells the author of rules which of them the words of each field and of the text call up.
void traceWords(const Hearing& hearing) {
  constexpr int kTraceLevel = 9;
  const auto& options = hearing.settings.rules;
  QXLog& log = hearing.engine.log();
  if (log.verboseLevel() < kTraceLevel || !options.enable_spamcompiler || !options.enable_spamprecompiler)
    return;

  const auto tell = [&log](const std::string& section, const std::set<int32_t>& ids) {
    for (const int32_t id : ids)
      debugLog(log, kTraceLevel, "Rule %d is called up by %s\n", id, section.c_str());
  };
  for (const HeaderField& field : hearing.record.headers) {
    std::set<int32_t> ids;
    hearing.rules.wordIndex.matchText(ids, field.name, field.value);
    tell(field.name, ids);
  }
  std::set<int32_t> ids;
  RuleWordFilter::Seen seen;
  for (const MessagePart& part : hearing.record.parts)
    hearing.rules.wordIndex.selectRules(ids, part.text, seen);
  tell("the text", ids);
}

// Rules about phishing often see one trick from several sides. `places` are theirs among the evidence.
void limitPhishing(Hearing& hearing, std::vector<size_t> places) {
  auto& evidence = hearing.evidence;
  std::ranges::sort(places, {},
                    [&](size_t place) { return std::pair(-int64_t{evidence[place].points}, place); });
  for (auto i = static_cast<size_t>(hearing.settings.analysis.max_phish_count); i < places.size(); ++i) {
    evidence[places[i]].points = 0;
    evidence[places[i]].text = "left out: enough about phishing";
  }
}

// Whether a rule tells that the reader's provider found nothing wrong, or reads his field itself. At a new
// one it would speak for spam until wanted mail was sorted there. What his field says is learnt with the
// header.
bool isOfProviderAlone(const QXRule& rule) {
  return (isOfProvider(rule.test) && rule.test.ends_with("_pass")) ||
         equalNoCase(rule.header, "Authentication-Results");
}

}  // namespace

void checkRules(Hearing& hearing) {
  if (!hearing.settings.rules.enable_rules) return;
  traceWords(hearing);
  const double guesses = 1 - surenessOf(hearing);
  std::vector<size_t> phishing;
  for (const QXRule* rule : runRules(hearing.rules.ruleSet, hearing.record, optionsOf(hearing))) {
    if (!isOfProviderAlone(*rule)) hearing.learnt.ruleIds.push_back(rule->id);
    hearing.phishing |= rule->category == kPhishingCategory;
    const int32_t points = wholePoints(rule->isGuess ? rule->score * guesses : rule->score);
    if (points == 0) continue;
    if (rule->category == kPhishingCategory) phishing.push_back(hearing.evidence.size());
    hearing.add("rule", intToString(rule->id), points, rule->explanation);
  }
  limitPhishing(hearing, std::move(phishing));
}

void checkListedLinks(Hearing& hearing) {
  constexpr int32_t kPoints = 20;
  constexpr size_t kLongestName = 80;
  const std::vector<QXRegex>& listed = hearing.rules.urlExpressions;
  if (listed.empty() || !hearing.settings.rules.enable_url_cache || hearing.settings.rules.dbg_simpcre)
    return;
  for (const std::string_view link : linksOf(hearing.record)) {
    if (hearing.time.isSpent()) return;
    const std::string place = urlWithoutUser(link);
    if (std::ranges::none_of(listed, [&](const QXRegex& hosts) { return hosts.matches(place); })) continue;
    return hearing.add("link", std::string(link.substr(0, kLongestName)), kPoints, "known from spam");
  }
}

}  // namespace Quellex
