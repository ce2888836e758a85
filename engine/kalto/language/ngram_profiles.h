#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// Tells languages by their most frequent runs of one to five letters. Any number of threads may ask.
class NgramProfiles {
 public:
  // One profile a line: a language's code, then its n-grams by rank, with tabs between them. "_" is the
  // start or the end of a word. Lines that begin with "#" mean nothing.
  explicit NgramProfiles(std::string_view lines);

  // Of the profiles, in their order. A language with two scripts has two.
  const std::vector<std::string>& codes() const { return codes_; }

  // For each profile: the sum over all n-grams of the text, each the more the higher its rank there.
  // The text is words with one blank behind each, in lower case.
  std::vector<uint32_t> score(std::u32string_view words) const;

 private:
  // The n-grams form an automaton that reads a letter a step. A state is the longest start of an n-gram
  // that the text ends with, and its row holds the weights of all n-grams that end there.
  using State = uint32_t;
  struct Edge {
    uint64_t key = 0;  // state and letter; 0: free
    State to = 0;
  };
  struct Gram;

  void build(std::vector<Gram>& grams);
  size_t slotOf(uint64_t key) const;
  State step(State state, char32_t letter) const;

  std::vector<std::string> codes_;
  std::vector<Edge> edges_;               // a hash table
  std::vector<State> fallback_;           // the state without its first letters
  using Block = std::array<uint8_t, 16>;  // so many profiles are added at once
  size_t blocksInRow_ = 0;
  std::vector<Block> rows_;
};

}  // namespace Quellex
