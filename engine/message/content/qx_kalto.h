#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string_view>

#include "engine/base/text.h"
#include "engine/message/record/findings.h"

namespace Quellex {

class QXLog;
struct kalto_context;

// Lets the kalto scanner answer those rules that are, letter for letter, its built-in ones. Once it is
// set up any number of threads may scan; beyond the scanner count they wait for each other.
class QXKalto {
 public:
  explicit QXKalto(int scannerCount = 0);

  // From a rule's text, "BODY:stock alert", to the number of the built-in rule.
  static const TextMap<int>& loadRuleNames();
  // Has this rule hit when the built-in rule with this number does. Of two rules for one number the later
  // hits.
  void answerFor(int number, int32_t ruleId) { ruleIds_[number] = ruleId; }

  // Without scanners the findings stay as they are.
  void scan(std::string_view rawMessage, Findings& findings, QXLog& log) const;

 private:
  std::shared_ptr<kalto_context> context_;
  std::map<int, int32_t> ruleIds_;
};

}  // namespace Quellex
