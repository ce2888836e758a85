#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

namespace Quellex {

// A boolean expression over rule ids: `101 & (102 | !103)`. `!` binds closest, then
// `&`, then `|`. An empty formula never holds.
class RuleFormula {
 public:
  // Nothing when the text is no formula, or nests deeper than anybody writes.
  static std::optional<RuleFormula> parse(std::string_view text);

  bool holds(const std::function<bool(int32_t ruleId)>& hasHit) const;

  // The rules that the formula asks for.
  std::vector<int32_t> ruleIds() const;

 private:
  enum class Step : uint8_t { rule, negate, both, either };
  struct Item {
    Step step;
    int32_t ruleId = 0;
  };
  class Parser;

  std::vector<Item> items_;  // operands before their operator
};

}  // namespace Quellex
