#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace Quellex {

class QXRule;

// Which of a filter's words have been seen in one message, by section. A rule
// without required words may always hit.
enum class TextSection : uint8_t { headers, body };

// Finds all required words of all rules in one pass over a text, so that the
// expressions of most rules need not run at all. Words match anywhere, also
// inside a longer word, and without regard to the case of ASCII letters.
class RuleWordFilter {
 public:
  class Marks {
   public:
    explicit Marks(const RuleWordFilter& filter);

   private:
    friend class RuleWordFilter;
    std::array<std::vector<bool>, 2> seen_;
  };

  void build(const std::vector<std::unique_ptr<QXRule>>& rules);

  // Adds the words that occur in the text to the marks.
  void scan(TextSection section, std::string_view text, Marks& marks) const;

  // False when the rule can't hit. `position` is the rule's place in the vector
  // that the filter was built from.
  bool mayHit(size_t position, const Marks& marks) const;

 private:
  struct Need {  // the rule's words, group by group
    TextSection section;
    std::vector<std::vector<uint16_t>> groups;
  };

  size_t wordCount_ = 0;
  std::vector<Need> needs_;
  std::array<uint8_t, 256> letter_{};  // byte to column; 0 for bytes in no word
  size_t letters_ = 1;
  std::vector<uint32_t> next_;               // state x column to state
  std::vector<std::vector<uint16_t>> ends_;  // words that end in a state
};

}  // namespace Quellex
