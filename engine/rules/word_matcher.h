#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace Quellex {

// Finds the words of all "editdistance" and "fuzzyalt" rules in disguise, in one pass over a text. A
// word that is written as it should be is not found. Filled by one thread, then read by any number.
class QXWordMatcher {
 public:
  // In letters. One change makes another real word of nearly every shorter one.
  static constexpr size_t kShortestMisspelt = 5;
  static constexpr size_t kLongestWord = 40;

  // To be found one insertion, deletion, change or swap of neighbours away.
  void addMisspelt(std::string_view word, uint32_t rule);
  // To be found with look-alikes for its letters, or with separators between them.
  void addLookAlike(std::string_view word, uint32_t rule);

  // Adds the rules whose words the text holds, each once.
  void match(std::string_view text, std::vector<uint32_t>& rules) const;

 private:
  friend class WordSearch;

  struct Word {
    std::u32string letters;  // in lower case
    uint32_t rule;
  };

  // One edit leaves either the start or the end of a word as it was. The words are filed under both,
  // for each length that they can then have.
  std::unordered_multimap<uint32_t, Word> byEnds_;
  std::bitset<1 << 17> hasEnd_;  // spares most words of a text the search

  // A tree over what the letters look like. Letters without a Latin twin share six branches.
  static constexpr size_t kBranches = 32;
  struct Node {
    uint32_t branches = 0;           // a bit for each
    std::vector<uint32_t> children;  // in the order of the bits
    std::vector<Word> words;         // that end here
  };
  std::vector<Node> tree_;
};

}  // namespace Quellex
