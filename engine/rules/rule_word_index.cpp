/*
 * Runs a text through the word filter of the vector and turns the positions that it selects into
 * rule ids, kept to one section. `matchText` starts afresh with each text, while `selectRules`
 * builds on the words that its caller keeps in `seen`. Both add to the caller's set and never
 * clear it.
 */
#include "engine/rules/rule_word_index.h"

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kBody = "body";

// Adds those of the rules at these positions that belong to the section. Rules that need no words are added
// only with `withoutWords`.
void addRules(const QXRuleVector& rules, const std::vector<uint32_t>& positions, std::string_view section,
              bool withoutWords, std::set<int32_t>& ids) {
  for (const uint32_t position : positions) {
    const QXRule& rule = *rules.all()[position];
    // Rules of the phrase engine are evaluated elsewhere, so their ids are not given out.
    if (!rule.valid || rule.evaluator == RuleEvaluator::phraseEngine) continue;
    if (rule.requiredWords.empty() && !withoutWords) continue;
    if (equalNoCase(rule.header, section)) ids.insert(rule.id);
  }
}

}  // namespace

void QXRuleWordIndex::matchText(std::set<int32_t>& hits, std::string_view section,
                                std::string_view text) const {
  if (!rules_) return;
  const RuleWordFilter& filter = rules_->wordFilter();
  RuleWordFilter::Seen headers, body;
  filter.scan(text, equalNoCase(section, kBody) ? body : headers);
  // Rules without words pass the filter whatever the text says, so they would be no match.
  addRules(*rules_, filter.select(headers, body), section, false, hits);
}

void QXRuleWordIndex::selectRules(std::set<int32_t>& selected, std::string_view text,
                                  RuleWordFilter::Seen& seen) const {
  if (!rules_) return;
  const RuleWordFilter& filter = rules_->wordFilter();
  filter.scan(text, seen);
  addRules(*rules_, filter.select({}, seen), kBody, true, selected);
}

}  // namespace Quellex
