/*
 * Scores a text against many language profiles in one pass. The constructor parses the lines into
 * weighted n-grams, and build turns them into states, hashed edges and a row of weights per state;
 * score then walks the text with step and adds up one row per letter. Nothing is changed after
 * construction, which is why threads may share an object.
 */
#include "engine/kalto/language/ngram_profiles.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "engine/base/text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

constexpr size_t kLongestGram = 5;
constexpr size_t kMostProfiles = 256;
constexpr size_t kMostRanks = 795;  // behind these the weight is 0
constexpr size_t kInBlock = 16;

// In tenths: the five that can end with one letter fit a byte together.
uint8_t weightOf(size_t rank) {
  // Rank 0 gives 10 * ln(800 / 5), rounded 51. The five best ranks have 51, 49, 47, 46 and 45,
  // together 238, so even they stay below 256.
  return static_cast<uint8_t>(std::lround(10 * std::log(800.0 / static_cast<double>(rank + 5))));
}

// The 1 added to the state keeps a key from being 0, which marks a free slot.
uint64_t keyOf(uint32_t state, char32_t letter) { return uint64_t{state + 1} << 32 | letter; }

}  // namespace

struct NgramProfiles::Gram {
  std::u32string letters;
  size_t profile;
  uint8_t weight;
  State state = 0;  // as far as it is built
};

NgramProfiles::NgramProfiles(std::string_view lines) {
  std::vector<Gram> grams;
  for (const std::string_view line : splitViews(lines, "\r\n")) {
    const auto fields = splitViews(line, "\t");
    if (line.starts_with('#') || fields.size() < 2 || codes_.size() == kMostProfiles) continue;
    // A gram that is dropped still uses up its rank: behind a leading "_" the next one has rank 1
    // and weight 49.
    for (size_t rank = 0; rank < std::min(fields.size() - 1, kMostRanks); ++rank) {
      std::u32string letters;
      for (size_t at = 0; at < fields[rank + 1].size();) {
        const char32_t letter = zendo_read_char(fields[rank + 1], at);
        letters += letter == '_' ? U' ' : zendo_unichar_tolower(letter);
      }
      // That words end says nothing.
      if (!letters.empty() && letters.size() <= kLongestGram && letters != U" ")
        grams.push_back({letters, codes_.size(), weightOf(rank)});
    }
    toLower(codes_.emplace_back(trimmed(fields[0])));
  }
  build(grams);
}

// Length by length, so that all that a state falls back on is complete before it.
void NgramProfiles::build(std::vector<Gram>& grams) {
  size_t letters = 0;
  for (const Gram& gram : grams) letters += gram.letters.size();
  // Each letter adds at most one edge, so at least two slots stay free and the probing in slotOf
  // always ends.
  edges_.resize(std::bit_ceil(letters + 2));
  blocksInRow_ = (codes_.size() + kInBlock - 1) / kInBlock;
  fallback_.assign(1, 0);
  const auto weight = [this](State state, size_t profile) -> uint8_t& {
    return rows_[state * blocksInRow_ + profile / kInBlock][profile % kInBlock];
  };

  for (size_t length = 1; length <= kLongestGram; ++length) {
    const auto firstNew = static_cast<State>(fallback_.size());
    rows_.resize(fallback_.size() * blocksInRow_);
    for (Gram& gram : grams) {
      if (gram.letters.size() < length) continue;
      const char32_t letter = gram.letters[length - 1];
      Edge& edge = edges_[slotOf(keyOf(gram.state, letter))];
      if (edge.key == 0) {
        // The fallback drops the first letter, so it is shorter than the new state and its edges
        // were made in an earlier round.
        fallback_.push_back(length == 1 ? 0 : step(fallback_[gram.state], letter));
        rows_.resize(fallback_.size() * blocksInRow_);
        edge = {keyOf(gram.state, letter), static_cast<State>(fallback_.size() - 1)};
      }
      gram.state = edge.to;
      // "The" and "the" are one here.
      if (gram.letters.size() == length)
        weight(edge.to, gram.profile) = std::max(weight(edge.to, gram.profile), gram.weight);
    }
    // Adds in the shorter n-grams that end at the same letter: the row for "ab" also takes in "b".
    // score then needs one row a letter.
    for (State state = firstNew; state < fallback_.size(); ++state)
      for (size_t profile = 0; profile < codes_.size(); ++profile)
        weight(state, profile) += weight(fallback_[state], profile);
  }
}

size_t NgramProfiles::slotOf(uint64_t key) const {
  const size_t mask = edges_.size() - 1;
  size_t slot = (key * 0x9E3779B97F4A7C15) >> 40 & mask;
  while (edges_[slot].key != key && edges_[slot].key != 0) slot = (slot + 1) & mask;
  return slot;
}

NgramProfiles::State NgramProfiles::step(State state, char32_t letter) const {
  // Drops letters from the front until some state continues with this one. State 0 is the empty
  // start and ends the search.
  for (;; state = fallback_[state]) {
    const State next = edges_[slotOf(keyOf(state, letter))].to;
    if (next != 0 || state == 0) return next;
  }
}

std::vector<uint32_t> NgramProfiles::score(std::u32string_view words) const {
  // At most 256 * 255 = 65280, which is below 65536.
  constexpr size_t kLettersInSum = 256;  // so many bytes add up within 16 bits
  std::vector<uint32_t> scores(codes_.size());
  const State wordStart = step(0, ' ');
  State state = wordStart;
  for (size_t start = 0; start < words.size(); start += kLettersInSum) {
    std::array<std::array<uint16_t, kInBlock>, kMostProfiles / kInBlock> sums{};
    for (const char32_t letter : words.substr(start, kLettersInSum)) {
      state = step(state, letter);
      for (size_t block = 0; block < blocksInRow_; ++block) {
        const Block weights = rows_[state * blocksInRow_ + block];
        for (size_t i = 0; i < kInBlock; ++i) sums[block][i] += weights[i];
      }
      // The row for the blank has been added by now, so "ab_" counts; going back to wordStart
      // keeps n-grams from reaching across two words.
      if (letter == ' ') state = wordStart;
    }
    for (size_t profile = 0; profile < scores.size(); ++profile)
      scores[profile] += sums[profile / kInBlock][profile % kInBlock];
  }
  return scores;
}

}  // namespace Quellex
