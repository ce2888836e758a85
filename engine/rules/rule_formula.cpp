#include "engine/rules/rule_formula.h"

#include "engine/base/text.h"

namespace Quellex {

class RuleFormula::Parser {
 public:
  Parser(std::string_view text, std::vector<Item>& items) : rest_(text), items_(items) {}

  bool parse() { return either() && (skipBlanks(), rest_.empty()); }

 private:
  static constexpr int kDeepest = 50;

  bool either() {
    return chain('|', Step::either, [this] { return both(); });
  }
  bool both() {
    return chain('&', Step::both, [this] { return operand(); });
  }

  template <class Part>
  bool chain(char sign, Step step, Part part) {
    if (!part()) return false;
    while (take(sign)) {
      take(sign);  // "&&" and "||" mean the same
      if (!part()) return false;
      items_.push_back({step});
    }
    return true;
  }

  bool operand() {
    if (++depth_ > kDeepest) return false;
    bool good;
    if (take('!')) {
      good = operand();
      items_.push_back({Step::negate});
    } else if (take('(')) {
      good = either() && take(')');
    } else {
      good = rule();
    }
    --depth_;
    return good;
  }

  bool rule() {
    skipBlanks();
    size_t digits = 0;
    while (digits < rest_.size() && isDigit(rest_[digits])) ++digits;
    int32_t id;
    if (stringToLong(rest_.substr(0, digits), id) != 0) return false;
    rest_.remove_prefix(digits);
    items_.push_back({Step::rule, id});
    return true;
  }

  bool take(char sign) {
    skipBlanks();
    if (!rest_.starts_with(sign)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  void skipBlanks() {
    while (!rest_.empty() && isSpace(rest_.front())) rest_.remove_prefix(1);
  }

  std::string_view rest_;
  std::vector<Item>& items_;
  int depth_ = 0;
};

std::optional<RuleFormula> RuleFormula::parse(std::string_view text) {
  RuleFormula formula;
  if (!Parser(text, formula.items_).parse()) return {};
  return formula;
}

bool RuleFormula::holds(const std::function<bool(int32_t)>& hasHit) const {
  std::string values;  // a stack of truth values; as a string, a short one needs no allocation
  for (const Item& item : items_) {
    if (item.step == Step::rule) {
      values.push_back(hasHit(item.ruleId));
    } else if (item.step == Step::negate) {
      values.back() = !values.back();
    } else {
      const bool second = values.back();
      values.pop_back();
      values.back() = item.step == Step::both ? values.back() && second : values.back() || second;
    }
  }
  return !values.empty() && values.back();
}

std::vector<int32_t> RuleFormula::ruleIds() const {
  std::vector<int32_t> ids;
  for (const Item& item : items_) {
    if (item.step == Step::rule) ids.push_back(item.ruleId);
  }
  return ids;
}

}  // namespace Quellex
