#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// The distinct words of one message, in order of first appearance. All texts lie
// in one buffer, so a message costs a handful of allocations.
class WordSet {
 public:
  struct Word {
    uint32_t hash;
    uint32_t offset;
    uint32_t length;
  };

  // Adds "place:text" in lower case (ASCII letters) unless it is there already.
  void add(std::string_view place, std::string_view text);

  bool contains(std::string_view word) const;
  std::string_view text(const Word& word) const { return {texts_.data() + word.offset, word.length}; }
  const std::vector<Word>& words() const { return words_; }
  size_t size() const { return words_.size(); }
  void clear();

  static uint32_t hash(std::string_view text);

 private:
  size_t slotOf(uint32_t hash, std::string_view text) const;
  void grow();

  std::string texts_;
  std::vector<Word> words_;
  std::vector<uint32_t> slots_;  // index of a word + 1, found by hash
};

}  // namespace Quellex
