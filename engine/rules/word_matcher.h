#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// Finds the words of all "editdistance" and "fuzzyalt" rules in disguise, in one pass over a text. A
// word that is written as it should be is not found. Filled by one thread, then read by any number.
class QXWordMatcher {
 public:
  // Shorter words are not looked for misspelt: one change makes another real word of nearly every one. Both
  // limits are in letters.
  static constexpr size_t kShortestMisspelt = 5;
  static constexpr size_t kLongestWord = 40;

  // Adds a word that is found when one insertion, deletion, change or swap of neighbours has misspelt it.
  void addMisspelt(std::string_view word, uint32_t rule);
  // Adds a word that is found with look-alikes for its letters, or with separators between them.
  void addLookAlike(std::string_view word, uint32_t rule);

  // Adds the rules whose words the text holds, each once.
  void match(std::string_view text, std::vector<uint32_t>& rules) const;

 private:
  friend class WordSearch;

  struct Word {
    std::u32string letters;  // in lower case
    uint32_t rule;
    uint32_t next = 0;  // another with the same look
  };
  std::vector<Word> words_ = std::vector<Word>(1);  // number 0 stands for none, here and below

  // One edit leaves either the start or the end of a word as it was. The words are filed under both,
  // for each length that they can then have.
  struct End {
    uint32_t letterSet;  // spares most comparisons
    uint32_t word;
    uint32_t next;  // with the same key
  };
  std::vector<End> ends_ = std::vector<End>(1);
  std::vector<uint32_t> endByKey_;

  // A tree over what the letters look like. Those without a Latin twin share five branches.
  struct Node {
    uint32_t word = 0;  // that ends here
    std::array<uint32_t, 31> children{};
  };
  std::vector<Node> tree_;
  std::array<bool, 256> mayStart_{};  // by byte: whether a word of the tree can begin with it
};

}  // namespace Quellex
