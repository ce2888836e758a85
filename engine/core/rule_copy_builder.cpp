/*
 * Turns rule texts that were already read into the parts of a RuleCopy: its rules, its link
 * expressions, and who evaluates which rule. The first file of a content is the full one, and
 * those behind it hold changes. buildRuleSet() has to run before setupMessageClasses() and
 * dumpRuleHitStats(), which both work on the rules it added.
 */
#include "engine/core/rule_copy_builder.h"

#include <algorithm>
#include <span>
#include <string>

#include "engine/base/log.h"
#include "engine/base/statistics.h"
#include "engine/base/text.h"
#include "engine/base/version.h"
#include "engine/options/settings.h"
#include "engine/rules/rule_history.h"

namespace Quellex {
namespace {

// Calls `visit` with every line that ends with a line feed; a cut last line is no line.
template <class Visit>
void eachLine(std::string_view text, Visit visit) {
  // Empty lines are visited too, so `visit` has to cope with them.
  for (size_t end; (end = text.find('\n')) != std::string_view::npos; text.remove_prefix(end + 1)) {
    visit(trimmed(text.substr(0, end)));
  }
}

// Applies the changes of one file while parse_rule_lines() walks through it. Adding and removing
// both take the rule's definition from field 2. The rules are only referred to and must outlive
// this object.
class RuleChanges : public RuleLineSink {
 public:
  RuleChanges(QXRuleVector& rules, int engineVersion, int pcreMatchLimit)
      : rules_(rules), engineVersion_(engineVersion), pcreMatchLimit_(pcreMatchLimit) {}

  RuleLineFields cutting() const override { return RuleLineFields::rule; }
  void line(const RuleLine& line) override {
    if (!line.is("rule", 3)) return;
    if (line.adds()) rules_.addRule(line.field(2), engineVersion_, pcreMatchLimit_);
    if (line.removes()) rules_.removeRule(line.field(2));
  }

 private:
  QXRuleVector& rules_;
  const int engineVersion_;
  const int pcreMatchLimit_;
};

// Touches only rules of type `function` whose pattern names a message class. The score is scaled
// by the class's percentage: 8 at 50 percent becomes 4. `inForce` changes only for classes that
// some rule asks about.
void weighClass(QXRule& rule, const ContentWeights& wanted, ContentWeights& inForce) {
  const auto asked = rule.type == RuleType::function ? messageClassOf(rule.pattern) : std::nullopt;
  if (!asked) return;
  inForce[*asked] = wanted[*asked];
  rule.score *= wanted[*asked].percent / 100.0;
}

// Joins the links to as few expressions as their greatest size allows. A faulty link spoils only itself.
void compileLinks(std::span<const std::string> links, std::vector<QXRegex>& expressions, QXLog& log) {
  // With nothing to choose from, the group in the pattern would be empty and match any address.
  if (links.empty()) return;
  std::string choice;
  for (const std::string& link : links) choice += (choice.empty() ? "" : "|") + link;
  const std::string pattern = "https?://?[\\w\\.]*(" + choice + ")[/\\.\\,\\!]*\\s?";
  if (QXRegex expression; expression.compile(pattern, "i")) {
    expressions.push_back(std::move(expression));
  } else if (links.size() == 1) {
    debugLog(log, 7, "FAILED: pcre_compile %s\n", pattern.c_str());
  } else {
    // A failure may come from the size or from one faulty link, and halving deals with both. There
    // are at least two links here, so neither half is empty and the recursion ends at single ones:
    // 3 links become 1 and 2.
    compileLinks(links.first(links.size() / 2), expressions, log);
    compileLinks(links.subspan(links.size() / 2), expressions, log);
  }
}

// 0 for a rule that is none of the built-in ones.
int kaltoNumberOf(const QXRule& rule) {
  std::string name = rule.header;
  toUpper(name);
  const TextMap<int>& names = QXKalto::loadRuleNames();
  // Only the header was put into upper case; the pattern goes into the key as it stands.
  const auto found = names.find(name + ':' + rule.pattern);
  return found == names.end() ? 0 : found->second;
}

}  // namespace

// Changes are applied in the order of the files, so a later one can undo what an earlier one did.
// The content must hold at least its full file, as front() needs one.
void buildRuleSet(const RuleSetContent& content, int pcreMatchLimit, QXRuleSet& set) {
  const int version = versionToInt(kEngineVersion);
  eachLine(content.files.front().text,
           [&](std::string_view line) { set.rules.addRule(line, version, pcreMatchLimit); });

  RuleChanges changes(set.rules, version, pcreMatchLimit);
  for (size_t i = 1; i < content.files.size(); ++i) parse_rule_lines(content.files[i].text, changes);
}

std::vector<QXRegex> compileUrlRegexes(const RuleSetContent& content, QXLog& log) {
  std::vector<std::string> links;
  eachLine(content.files.front().text, [&](std::string_view line) {
    const size_t tab = line.find('\t');
    if (tab == std::string_view::npos) return;
    // The trial below offers a lone "x", so the link has to match nothing at all for the whole to
    // fit: `a*` is dropped, `a+` stays.
    std::string link(line.substr(tab + 1));
    // An expression that matches an empty text would make every link match.
    if (QXRegex("^x(?:" + link + ")$").matches("x")) return;
    links.push_back(std::move(link));
  });
  std::vector<QXRegex> expressions;
  compileLinks(links, expressions, log);
  return expressions;
}

// Each rule goes to the first evaluator that fits: phrase engine, then kalto, then the list for
// smtp_auth. A rule that fits none keeps the evaluator it had.
void setupMessageClasses(RuleCopy& copy, const EngineSettings& settings) {
  const ContentWeights contentWeights = parseContentTypes(settings.kits.content_type);
  QXRuleSet& set = copy.ruleSet;
  copy.kalto = QXKalto(settings.kits.zendo_scanner_count);
  set.rules.reorder(settings.rules.use_fraud_rules_only);
  for (const auto& rule : set.rules.all()) {
    const auto weight = settings.rules.ruleWeights.find(rule->id);
    if (weight != settings.rules.ruleWeights.end()) {
      rule->score = weight->second;
      rule->isGuess = false;  // the user knows
      // A weight of 0 switches the rule off. Any other weight also wakes an inactive rule,
      // provided that it is valid.
      rule->active = weight->second != 0 && (rule->active || rule->valid);
    }

    if (asksPhraseEngine(*rule) || copy.phrases.hasRuleId(rule->id)) {
      rule->evaluator = RuleEvaluator::phraseEngine;
      // Comes after the user's own weight, so both count: a weight of 10 in a class at 50 percent
      // ends as 5.
      weighClass(*rule, contentWeights, copy.contentWeights);
    } else if (const int number = kaltoNumberOf(*rule)) {
      rule->evaluator = RuleEvaluator::kalto;
      copy.kalto.answerFor(number, rule->id);
    } else if (rule->type == RuleType::smtp_auth) {
      // The list holds a bare pointer; the rule must stay in `set.rules` as long as the list is
      // used.
      set.smtpAuthRules.push_back(rule.get());
    }
  }
}

void dumpRuleHitStats(QXRuleSet& set, const QXRuleHistory& history, const EngineSettings& settings,
                      QXLog& log) {
  const auto& knobs = settings.learning.bayesianKnobs;
  // A missing knob counts as 1, so with a short list the counts are taken unweighted.
  auto knob = [&knobs](size_t index) { return index < knobs.size() ? stringToDouble(knobs[index]) : 1.0; };
  // Messages trained with a clear score count apart from those near the middle.
  const double clear = knob(7), likely = knob(8), unsure = knob(9);
  const double multiplier = QXRuleHistory::getOverallDefaultMultiplier();
  // Cuts the weighted count to a whole number before dividing: with a multiplier of 10, 57.8
  // becomes 57, then 5.7, then 6.
  auto messages = [multiplier](double count) {
    return roundHalfUp(static_cast<int32_t>(count) / multiplier);
  };

  for (const auto& rule : set.rules.all()) {
    const auto counts = history.find(rule->id);
    if (!counts) continue;
    const auto& [ham0, ham1, ham2, spam0, spam1, spam2, totalSpam, totalHam] = *counts;
    // The knobs are mirrored: ham0 and spam2 are the clear ends, ham2 and spam0 lie near the
    // middle. With knobs 1, 0.5 and 0, ham counts of 4, 2 and 1 add up to 5.
    const int hamHits = messages(clear * ham0 + likely * ham1 + unsure * ham2);
    const int spamHits = messages(unsure * spam0 + likely * spam1 + clear * spam2);
    // The totals go in as ham, then spam, the reverse of their order in `counts`.
    QXRuleHistory::updateRuleHitProbability(*rule, hamHits, spamHits, messages(totalHam),
                                            messages(totalSpam));
    debugLog(log, 10,
             "Rule id: %d, fw: %g, hamHits: %d, spamHits: %d, totalHam: %d, totalSpam: %d, "
             "overallDefaultMultiplier is %g\n",
             rule->id, rule->probability, rule->hamHits, rule->spamHits, messages(totalHam),
             messages(totalSpam), multiplier);
  }
}

}  // namespace Quellex
