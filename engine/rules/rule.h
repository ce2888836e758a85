#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/rules/rule_formula.h"

namespace Quellex {

class QXRegex;

enum class RuleType : int32_t {
  header = 0,        // a header field's value matches
  body = 1,          // the visible text matches
  boolean = 2,       // a formula over other rules holds
  editdistance = 3,  // kept for the disguise scanner
  fieldrange = 4,    // a number of the message lies in a range
  function = 5,      // a named test answers yes
  fuzzyalt = 6,      // kept for the disguise scanner
  rulescount = 7,    // so many rules of a list have hit
  smtp_auth = 8,     // kept for the sender checks
};

// Who evaluates a rule.
enum class RuleEvaluator : int32_t { message = 0, kalto = 2, phraseEngine = 4 };

// Both ends belong to the range.
struct NumberRange {
  double low;
  double high;
  bool contains(double number) const { return number >= low && number <= high; }
};

// One rule, built from one line of a rule file (docs/rules.md tells its fields).
// A rule is filled and adjusted while its set is loaded; scoring only reads it.
class QXRule {
 public:
  QXRule();
  ~QXRule();
  QXRule(const QXRule&) = delete;
  QXRule& operator=(const QXRule&) = delete;

  // Builds the rule that the line defines. Null when the line holds no rule id.
  // A rule whose pattern can't be built comes back with `valid` and `active`
  // off and says in `problem` why.
  static std::unique_ptr<QXRule> parse(std::string_view line, int matchLimit);

  // Whether an engine of this version (as `versionToInt` gives it) uses the rule.
  bool isForEngine(int engineVersion) const;

  // Stores how often the rule hit, sets its probability from that and returns it.
  double setHitProbability(int32_t hamHits, int32_t spamHits, int32_t totalHam, int32_t totalSpam);

  // Whether the rule's expression occurs in the text. Only for header and body rules.
  bool matches(std::string_view text) const;

  int32_t id = 0;
  RuleType type = RuleType::header;
  std::string header;   // the line's type column: "body", "boolean", ... or the name of a header field
  std::string pattern;  // as written
  double score = 0;
  bool active = false;  // evaluated at all
  bool valid = false;   // its pattern could be built
  RuleEvaluator evaluator = RuleEvaluator::message;
  int32_t category = 0;
  std::string explanation;
  std::string problem;

  double probability = 0.5;
  int32_t hamHits = 0;
  int32_t spamHits = 0;

  // All groups must occur in the text that the rule looks at, each by one of its
  // words (lower case), or the rule can't hit and is not run.
  std::vector<std::vector<std::string>> requiredWords;

  // The pattern, ready for use, by type.
  RuleFormula formula;                // boolean
  std::string test;                   // fieldrange: name of the number; function: name of the test
  NumberRange range{0, 0};            // fieldrange, rulescount
  std::vector<int32_t> countedRules;  // rulescount

 private:
  bool build(std::string_view flags, int matchLimit);

  std::unique_ptr<QXRegex> expression_;
  int lowestEngine_ = 0;
  int highestEngine_ = 0;
};

}  // namespace Quellex
