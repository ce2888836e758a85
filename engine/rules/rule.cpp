#include "engine/rules/rule.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "engine/base/statistics.h"
#include "engine/base/text.h"
#include "engine/rules/word_matcher.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

// The columns of a rule line.
enum Field {
  kId,
  kType,
  kPattern,
  kPoints,
  kFlags,
  kWords,
  kLowest,
  kHighest,
  kExplanation,
  kCategory,
  kFields
};

constexpr std::array<std::pair<std::string_view, RuleType>, 8> kTypes = {{
    {"body", RuleType::body},
    {"boolean", RuleType::boolean},
    {"editdistance", RuleType::editdistance},
    {"fieldrange", RuleType::fieldrange},
    {"function", RuleType::function},
    {"fuzzyalt", RuleType::fuzzyalt},
    {"rulescount", RuleType::rulescount},
    {"smtp_auth", RuleType::smtp_auth},
}};

RuleType typeOf(std::string_view column) {
  for (const auto& [name, type] : kTypes) {
    if (equalNoCase(name, column)) return type;
  }
  return RuleType::header;
}

// Reads the words that a rule needs: for "free|gratis,offer" one of the first two, and the third.
std::vector<std::vector<std::string>> parseWords(std::string_view text) {
  std::vector<std::vector<std::string>> groups;
  for (const auto& group : splitString(text, ",")) {
    std::vector<std::string> words;
    for (std::string& word : splitString(group, "|")) {
      trimWhitespace(word);
      toLower(word);
      if (!word.empty()) words.push_back(std::move(word));
    }
    if (!words.empty()) groups.push_back(std::move(words));
  }
  return groups;
}

// Reads the ends of a range. One that is left out sets no limit.
bool parseRange(std::string_view low, std::string_view high, NumberRange& range) {
  constexpr double kOpen = std::numeric_limits<double>::infinity();
  const auto parseEnd = [](std::string_view text, double open, double& number) {
    size_t end = 0;
    number = text.empty() ? open : parseDouble(text, &end);
    return end == text.size();
  };
  return parseEnd(low, -kOpen, range.low) && parseEnd(high, kOpen, range.high);
}

}  // namespace

std::unique_ptr<QXRule> QXRule::parse(std::string_view line, int pcreMatchLimit) {
  std::array<std::string_view, kFields> fields;
  for (size_t i = 0; i < kFields; ++i) {
    const size_t tab = line.find('\t');
    fields[i] = line.substr(0, tab);
    if (tab == std::string_view::npos) break;
    line.remove_prefix(tab + 1);
  }

  auto rule = std::make_unique<QXRule>();
  if (stringToLong(fields[kId], rule->id) != 0) return nullptr;
  rule->header = fields[kType];
  rule->type = typeOf(fields[kType]);
  rule->pattern = fields[kPattern];
  rule->score = fields[kPoints].empty() ? 0 : stringToDouble(fields[kPoints]);
  rule->requiredWords = parseWords(fields[kWords]);
  rule->lowestEngine = versionToInt(fields[kLowest]);
  rule->highestEngine = versionToInt(fields[kHighest]);
  rule->explanation = fields[kExplanation];
  rule->category = leadingInt(fields[kCategory]);
  rule->isGuess = fields[kFlags].find('g') != std::string_view::npos;
  rule->valid = rule->active = rule->build(fields[kFlags], pcreMatchLimit);
  return rule;
}

bool QXRule::build(std::string_view flags, int pcreMatchLimit) {
  const auto fails = [this](const char* why) {
    problem = why;
    return false;
  };
  switch (type) {
    case RuleType::header:
      if (header.empty()) return fails("it has no type");
      [[fallthrough]];
    case RuleType::body:
    case RuleType::smtp_auth:
      if (pattern.empty()) return fails("it has no expression");
      if (!expression.compile(pattern, flags, static_cast<uint32_t>(pcreMatchLimit))) {
        return fails("its expression does not compile");
      }
      namesOddLetters = pattern.find("\\x") != pattern.npos ||
                        std::ranges::any_of(pattern, [](char c) { return static_cast<uint8_t>(c) >= 0x80; });
      return true;
    case RuleType::boolean:
      if (auto parsed = RuleFormula::parse(pattern)) {
        formula = std::move(*parsed);
        return true;
      }
      return fails("its formula can't be read");
    case RuleType::fieldrange: {
      const auto parts = splitViews(pattern, ":");
      if (parts.size() != 3 || !parseRange(parts[1], parts[2], range)) {
        return fails("it is not of the form name:lowest:highest");
      }
      test = parts[0];
      return true;
    }
    case RuleType::rulescount: {
      const auto parts = splitViews(pattern, ":");
      if (parts.size() != 3 || !parseRange(parts[0], parts[1], range)) {
        return fails("it is not of the form lowest:highest:rule,rule,...");
      }
      for (const auto part : splitViews(parts[2], ",")) {
        int32_t ruleId;
        if (stringToLong(part, ruleId) != 0) return fails("its list holds something that is no rule id");
        countedRules.push_back(ruleId);
      }
      return true;
    }
    case RuleType::function:
      test = pattern;
      return true;
    case RuleType::editdistance:
    case RuleType::fuzzyalt:
      return buildWord();
  }
  return false;
}

// Takes the word from a pattern such as "viagra:20,vigra", where only the first item with a word counts. For
// "fuzzyalt" the number behind it replaces the rule's points.
bool QXRule::buildWord() {
  for (const std::string_view item : splitViews(pattern, ",")) {
    const auto pieces = splitViews(item, ":");
    if (pieces[0].empty()) continue;
    word = trimmed(pieces[0]);
    const int32_t weight = type == RuleType::fuzzyalt && pieces.size() > 1 ? leadingInt(pieces[1]) : 0;
    if (weight != 0) score = weight;
    break;
  }
  const size_t letters = zendo_utf8_strlen(word);
  if (letters < (type == RuleType::editdistance ? QXWordMatcher::kShortestMisspelt : 1))
    problem = "its word is too short";
  if (letters > QXWordMatcher::kLongestWord) problem = "its word is too long";
  requiredWords.clear();  // the text may disguise these, too
  return problem.empty();
}

bool QXRule::isForEngine(int engineVersion) const {
  return engineVersion >= lowestEngine && (highestEngine == 0 || engineVersion <= highestEngine);
}

void QXRule::setHitProbability(int32_t ham, int32_t spam, int32_t totalHam, int32_t totalSpam) {
  hamHits = ham;
  spamHits = spam;
  probability = robinsonProbability(ham, spam, totalHam, totalSpam);
}

}  // namespace Quellex
