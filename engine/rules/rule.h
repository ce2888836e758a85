#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/regex.h"
#include "engine/rules/rule_formula.h"

namespace Quellex {

enum class RuleType : int32_t {
  header = 0,        // a header field's value matches
  body = 1,          // the visible text matches
  boolean = 2,       // a formula over other rules holds
  editdistance = 3,  // a word is misspelt by one letter
  fieldrange = 4,    // a number of the message lies in a range
  function = 5,      // a named test answers yes
  fuzzyalt = 6,      // a word is written with look-alikes or separators
  rulescount = 7,    // so many rules of a list have hit
  smtp_auth = 8,     // the topmost Received field matches, and tells of a login
};

// Who evaluates a rule.
enum class RuleEvaluator : int32_t { message = 0, kalto = 2, phraseEngine = 4 };

// Both ends belong to the range.
struct NumberRange {
  double low = 0;
  double high = 0;
  bool contains(double number) const { return number >= low && number <= high; }
};

// The category of rules about messages that pretend to come from somebody else.
inline constexpr int32_t kPhishingCategory = 1;

// One rule, built from one line of a rule file (docs/rules.md tells its fields). It is
// adjusted while its set is loaded; scoring only reads it.
struct QXRule {
  // Builds the rule that the line defines. Null when the line holds no rule id. A rule
  // whose pattern can't be built has `valid` and `active` off and says why in `problem`.
  static std::unique_ptr<QXRule> parse(std::string_view line, int pcreMatchLimit);

  // Whether an engine of this version (see versionToInt) uses the rule.
  bool isForEngine(int engineVersion) const;

  // Stores how often the rule hit, and the probability that follows.
  void setHitProbability(int32_t hamHits, int32_t spamHits, int32_t totalHam, int32_t totalSpam);

  int32_t id = 0;
  RuleType type = RuleType::header;
  std::string header;   // the line's type column: "body", "boolean", ... or the name of a header field
  std::string pattern;  // as written
  double score = 0;
  bool active = false;  // evaluated at all
  bool valid = false;   // its pattern could be built
  // The points are a first guess: they count less the more the word history has learnt.
  bool isGuess = false;
  RuleEvaluator evaluator = RuleEvaluator::message;
  int32_t category = 0;
  std::string explanation;
  std::string problem;
  int lowestEngine = 0;
  int highestEngine = 0;  // 0: no limit

  double probability = 0.5;
  int32_t hamHits = 0;
  int32_t spamHits = 0;

  // Each group needs one of its words (lower case) in the text that the rule looks at, or
  // the rule can't hit and is not run.
  std::vector<std::vector<std::string>> requiredWords;

  // The pattern, ready for use, by type.
  QXRegex expression;                 // header, body, smtp_auth
  bool namesOddLetters = false;       // then it also looks at the text as it was written
  RuleFormula formula;                // boolean
  std::string word;                   // editdistance, fuzzyalt
  std::string test;                   // fieldrange: name of the number; function: name of the test
  NumberRange range;                  // fieldrange, rulescount
  std::vector<int32_t> countedRules;  // rulescount

  size_t position = 0;  // in its vector

 private:
  bool buildWord();
  bool build(std::string_view flags, int pcreMatchLimit);
};

}  // namespace Quellex
