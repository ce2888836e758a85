#pragma once

#include <cstdint>
#include <random>
#include <span>

#include "platform/clock.h"

// Numbers that can be drawn again from the same seed. Ports and query ids never come from here.
namespace Quellex {

struct dns_mt_state;
void dns_mt_seed_array(dns_mt_state& state, std::span<const uint32_t, std::mt19937::state_size> words);
// Each word of the state is 69069 times the one before.
void dns_mt_seed_old(dns_mt_state& state, uint32_t seed);

struct dns_mt_state {
  dns_mt_state() { dns_mt_seed_old(*this, 0); }
  std::mt19937 twister;
};

inline void dns_mt_seed(dns_mt_state& state, uint32_t seed) { state.twister.seed(seed); }
inline void dns_mt_seed_time(dns_mt_state& state) { state.twister.seed(platform::wallMicroseconds() / 1000); }
inline uint32_t dns_mt_next(dns_mt_state& state) { return static_cast<uint32_t>(state.twister()); }
inline uint16_t dns_mt_next16(dns_mt_state& state) {
  const uint32_t number = dns_mt_next(state);
  return static_cast<uint16_t>(number ^ number >> 16);
}

}  // namespace Quellex
