#pragma once

#include <cstdint>
#include <set>
#include <string_view>

#include "engine/rules/rule_vector.h"

namespace Quellex {

// The word filter of a rule vector under the name and with the questions that the
// engine's services have for it. Holds a plain pointer to the vector.
class QXRuleWordIndex {
 public:
  void build(const QXRuleVector* rules) { rules_ = rules; }

  // Adds the ids of the rules that ask for words of this section and whose words occur.
  void matchText(std::set<int32_t>& hits, TextSection section, std::string_view text) const;

  // Adds the ids of the body rules that must be evaluated on this text.
  void selectRules(std::set<int32_t>& selected, std::string_view text) const;

 private:
  const QXRuleVector* rules_ = nullptr;
};

}  // namespace Quellex
