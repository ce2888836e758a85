#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

struct QXRule;

// Finds all required words of all rules in one pass over a text, so that the expressions of
// most rules need not run and the rules themselves need not be looked at. Words count anywhere,
// also inside longer ones, and ASCII letters in either case. In a word, `\s` stands for any run of white
// space.
class RuleWordFilter {
 public:
  // The words that were found in a text.
  class Seen {
   public:
    bool has(uint32_t word) const { return word < marks_.size() && marks_[word]; }

   private:
    friend class RuleWordFilter;
    void add(uint32_t word) {
      words_.push_back(word);
      marks_[word] = true;
    }

    std::vector<bool> marks_;  // by word
    std::vector<uint32_t> words_;
  };

  // The rules must know their positions.
  void build(const std::vector<std::unique_ptr<QXRule>>& rules);

  // Adds the words that occur in the text.
  void scan(std::string_view text, Seen& seen) const;

  // The positions of the rules that can hit, in ascending order: those whose words occur in
  // the text that they look at, and all that need no words.
  std::vector<uint32_t> select(const Seen& headers, const Seen& body) const;

 private:
  using WordGroup = std::vector<uint32_t>;  // a text needs one of these words

  void addWord(std::string_view word, uint32_t number);
  void link();
  void noteWords(uint32_t state, std::string_view text, size_t end, Seen& seen) const;
  template <size_t Lanes>
  void scanInLanes(std::string_view text, size_t distance, Seen& seen) const;

  struct Need {
    uint32_t rule;  // its position
    bool inBody;
    std::vector<WordGroup> groups;
  };
  static bool isMet(const Need& need, const Seen& seen);

  std::vector<uint32_t> withoutWords_;          // rules, by position
  std::vector<Need> needs_;                     // of the other rules
  std::vector<std::vector<uint32_t>> askedBy_;  // by word: the needs whose first group holds it

  // An automaton: in each state every byte leads to the state of the longest word
  // beginning that the text ends with.
  static constexpr uint32_t kWordEnds = 1u << 31;  // marks a state in which words end
  std::array<uint8_t, 256> column_{};              // 0 for bytes that no word holds
  uint32_t columns_ = 1;
  std::vector<uint32_t> next_ = {0};  // state x column to state
  struct WordEnd {
    uint32_t number;
    size_t length;
  };
  std::vector<std::vector<WordEnd>> ends_;
  size_t longestWord_ = 0;

  // Of a word with `\s` the automaton knows only the longest piece, which is the rarest. The others are
  // looked for from there, the nearest first.
  struct Pieces {
    std::vector<std::string> before, behind;
    bool surround(std::string_view textBefore, std::string_view textBehind) const;
  };
  std::vector<Pieces> pieces_;  // by word
};

}  // namespace Quellex
