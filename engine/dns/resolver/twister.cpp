/*
 * Seeds the generator by handing std::mt19937 its 624 words ready made, through a seed sequence
 * that copies them in unmixed.
 */
#include "engine/dns/resolver/twister.h"

#include <algorithm>
#include <array>

namespace Quellex {

void dns_mt_seed_array(dns_mt_state& state, std::span<const uint32_t, std::mt19937::state_size> words) {
  struct Sequence {
    using result_type = uint32_t;
    void generate(uint32_t* begin, uint32_t*) const { std::ranges::copy(given, begin); }
    std::span<const uint32_t> given;
  } sequence{words};
  state.twister.seed(sequence);
}

void dns_mt_seed_old(dns_mt_state& state, uint32_t seed) {
  // Seed 0 becomes 4357, as multiplying on from 0 would leave every word 0.
  std::array<uint32_t, std::mt19937::state_size> words = {seed == 0 ? 4357 : seed};
  for (size_t i = 1; i < words.size(); ++i) words[i] = words[i - 1] * 69069;
  dns_mt_seed_array(state, words);
}

}  // namespace Quellex
