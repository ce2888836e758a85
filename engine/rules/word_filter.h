#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace Quellex {

struct QXRule;

// Finds all required words of all rules in one pass over a text, so that the
// expressions of most rules need not run at all. Words count anywhere, also inside
// longer ones, and ASCII letters in either case.
class RuleWordFilter {
 public:
  using Seen = std::vector<bool>;  // by word; empty: none

  // The rules must know their positions.
  void build(const std::vector<std::unique_ptr<QXRule>>& rules);

  // Adds the words that occur in the text.
  void scan(std::string_view text, Seen& seen) const;

  // False when the rule needs a word that was not seen.
  bool mayHit(const QXRule& rule, const Seen& seen) const;

 private:
  using WordGroup = std::vector<uint32_t>;  // one of these words

  void addWord(std::string_view word, uint32_t number);
  void link();

  std::vector<std::vector<WordGroup>> needs_;  // by rule position
  uint32_t wordCount_ = 0;

  // An automaton: in each state every byte leads to the state of the longest word
  // beginning that the text ends with.
  static constexpr uint32_t kWordEnds = 1u << 31;  // marks a state in which words end
  std::array<uint8_t, 256> column_{};              // 0 for bytes that no word holds
  uint32_t columns_ = 1;
  std::vector<uint32_t> next_ = {0};  // state x column to state
  std::vector<std::vector<uint32_t>> ends_;
};

}  // namespace Quellex
