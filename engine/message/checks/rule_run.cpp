#include "engine/message/checks/rule_run.h"

#include <algorithm>

#include "engine/base/clock.h"
#include "engine/base/text.h"
#include "engine/message/content/message_classes.h"
#include "engine/message/reading/message_facts.h"
#include "engine/message/reading/traits.h"

namespace Quellex {
namespace {

// A header rule with this name looks at every field: "Name: value".
constexpr std::string_view kAnyField = "any";
// A header rule with this name looks at every link that a reader can follow.
constexpr std::string_view kAnyLink = "any_link";

class RuleRun {
 public:
  RuleRun(const QXRuleSet& set, const MessageRecord& record, bool runsExpressions)
      : set_(set), record_(record), links_(linksOf(record)), runsExpressions_(runsExpressions) {}

  // The rules worth a look, by position.
  std::vector<uint32_t> candidates() const {
    const RuleWordFilter& filter = set_.rules.wordFilter();
    RuleWordFilter::Seen headers, body;
    std::string lines;                      // one long text is read faster than many short ones
    std::vector<std::string_view> matched;  // where rules look for a word in disguise
    for (const auto& field : record_.headers) {
      lines.append(field.name).append(1, '\n').append(field.value).append(1, '\n').append(field.written) +=
          '\n';
      if (equalNoCase(field.name, "Subject")) matched.insert(matched.end(), {field.value, field.written});
    }
    filter.scan(lines, headers);
    for (const auto& part : record_.parts) {
      for (const std::string_view text : {std::string_view(part.text), std::string_view(part.written)}) {
        filter.scan(text, body);
        matched.push_back(text);
      }
    }
    std::vector<uint32_t> rules = filter.select(headers, body);
    const auto plain = std::ssize(rules);
    // Rules that the word matcher and the findings name have hit already.
    std::vector<uint32_t> named;
    const QXWordMatcher& matcher = set_.rules.wordMatcher();
    for (const std::string_view text : matched) matcher.match(text, named);
    for (const int32_t id : record_.findings.ruleIds) {
      if (const QXRule* rule = set_.rules.find(id)) named.push_back(static_cast<uint32_t>(rule->position));
    }
    std::ranges::sort(named);
    rules.insert(rules.end(), named.begin(), named.end());
    std::ranges::inplace_merge(rules, rules.begin() + plain);
    rules.erase(std::unique(rules.begin(), rules.end()), rules.end());
    return rules;
  }

  bool hits(const QXRule& rule) const {
    const Findings& findings = record_.findings;
    if (rule.evaluator == RuleEvaluator::phraseEngine) {
      return wasFound(rule) || (findings.phrasesRead && asksPhraseEngine(rule) && matches(rule));
    }
    return rule.evaluator == RuleEvaluator::kalto && findings.kaltoRan ? wasFound(rule) : matches(rule);
  }

  void add(const QXRule& rule) {
    hits_.push_back(&rule);
    hitIds_.push_back(rule.id);
  }
  std::vector<const QXRule*> takeHits() { return std::move(hits_); }

 private:
  bool wasFound(const QXRule& rule) const {
    return std::ranges::count(record_.findings.ruleIds, rule.id) > 0;
  }

  // A rule looks at the text as people read it. One that names odd letters itself looks for a disguise, and
  // only the text as it was written still has that.
  static bool matches(const QXRule& rule, const std::string& read, const std::string& written) {
    return rule.expression.matches(read) ||
           (rule.namesOddLetters && !written.empty() && rule.expression.matches(written));
  }

  bool matches(const QXRule& rule) const {
    if (rule.expression && !runsExpressions_) return false;
    switch (rule.type) {
      case RuleType::header:
        return headerMatches(rule);
      case RuleType::body:
        return std::ranges::any_of(
            record_.parts, [&](const MessagePart& part) { return matches(rule, part.text, part.written); });
      case RuleType::boolean:
        return rule.formula.holds([this](int32_t id) { return hasHit(id); });
      case RuleType::rulescount:
        return rule.range.contains(static_cast<double>(
            std::ranges::count_if(rule.countedRules, [this](int32_t id) { return hasHit(id); })));
      case RuleType::fieldrange: {
        const auto number = messageNumber(record_, rule.test);
        return number && rule.range.contains(*number);
      }
      case RuleType::function:
        return messageTest(record_, rule.test).value_or(false);
      case RuleType::editdistance:
      case RuleType::fuzzyalt:
        return true;  // the word matcher has found it, or it would be no candidate
      case RuleType::smtp_auth:
        return senderLoggedIn(rule);
    }
    return false;
  }

  // Only the topmost field is the word of the user's own server, and of that only the first "with" outside
  // comments: comments and the recipient behind it repeat what the sender said.
  bool senderLoggedIn(const QXRule& rule) const {
    static const QXRegex withLogin(R"(^(?:(\((?:[^()]|(?1))*+\))|(?!\swith\s)[^(])*+\swith\s+ESMTPS?A\b)",
                                   "i");
    const std::string* received = record_.header("Received");
    return received && withLogin.matches(*received) && rule.expression.matches(*received);
  }

  bool hasHit(int32_t id) const { return std::ranges::find(hitIds_, id) != hitIds_.end(); }

  bool headerMatches(const QXRule& rule) const {
    if (equalNoCase(rule.header, kAnyLink)) {
      return std::ranges::any_of(links_,
                                 [&](std::string_view link) { return rule.expression.matches(link); });
    }
    const bool any = equalNoCase(rule.header, kAnyField);
    return std::ranges::any_of(record_.headers, [&](const HeaderField& field) {
      const auto line = [&field](const std::string& value) { return field.name + ": " + value; };
      if (any) return matches(rule, line(field.value), field.written.empty() ? "" : line(field.written));
      return field.name.size() == rule.header.size() && equalNoCase(field.name, rule.header) &&
             matches(rule, field.value, field.written);
    });
  }

  const QXRuleSet& set_;
  const MessageRecord& record_;
  const std::vector<std::string_view> links_;
  const bool runsExpressions_;
  std::vector<const QXRule*> hits_;
  std::vector<int32_t> hitIds_;
};

void tellSkipped(const QXRuleSet& set, const std::vector<uint32_t>& candidates,
                 const RuleRunOptions& options) {
  for (const auto& rule : set.rules.all()) {
    if (rule->active && !rule->requiredWords.empty() &&
        !std::ranges::binary_search(candidates, static_cast<uint32_t>(rule->position)))
      options.skipped(*rule);
  }
}

}  // namespace

std::vector<const QXRule*> runRules(const QXRuleSet& set, const MessageRecord& record,
                                    const RuleRunOptions& options) {
  RuleRun run(set, record, options.runsExpressions);
  const std::vector<uint32_t> candidates = run.candidates();
  if (options.skipped) tellSkipped(set, candidates, options);
  for (const uint32_t position : candidates) {
    const QXRule& rule = *set.rules.all()[position];
    if (!rule.active) continue;
    if (!options.mayGoOn()) break;
    const TimeOfDay start = options.ran ? getTimeOfDay() : TimeOfDay();
    const bool hit = run.hits(rule);
    if (options.ran) options.ran(rule, hit, static_cast<uint32_t>(elapsedMicros(start)));
    if (hit) run.add(rule);
  }
  return run.takeHits();
}

}  // namespace Quellex
